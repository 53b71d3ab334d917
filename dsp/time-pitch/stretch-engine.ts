import { floatAt } from '../kit/floats';
import { clampRatio, TimePitchEngine } from './engine';
import { FormantPreserver } from './formant-preserver';
import { SpectralStretcher } from './spectral-stretcher';
import { windowLengthFor } from './stft';
import { StreamBuffer } from './stream-buffer';
import { StretchCurve } from './stretch-curve';
import { Stretcher } from './stretcher';
import { TimeMap } from './time-map';
import { TransientDetector } from './transient-detector';
import { VariableResampler } from './variable-resampler';
import { WsolaStretcher } from './wsola-stretcher';

/** Frame sizes at 44.1 and 48 kHz, in samples. */
const musicFrameSize = 4096;
const formantFrameSize = 2048;

/** The overlap factor of the phase vocoder, by precision. */
const musicOverlaps: StaticArray<i32> = [4, 5, 8];

/** The maximum timing error of speech in seconds, by precision. */
const speechTolerances: StaticArray<f32> = [0.006, 0.007, 0.008];

export class StretchSettings {
  constructor(
    public channels: i32,
    public rate: f32,
    /** From 0 to 2. */
    public precision: i32,
    /** The new duration relative to the old one. */
    public stretch: f64,
    /** Whether to stretch by WSOLA, which suits speech, instead of a phase vocoder. */
    public isSpeech: bool,
    /** Whether the channels are stretched together, which preserves the stereo image. */
    public linked: bool,
    public preservesFormants: bool,
  ) {}
}

/**
 * Changes duration and pitch independently. For a pitch change, the signal is also stretched by the pitch ratio, and
 * then resampled.
 */
export class StretchEngine extends TimePitchEngine {
  /** Maps input frames to frames of the stretched signal. */
  private curve: StretchCurve;
  private highestPitch: f64;
  private isStretchOnly: bool;
  private formantPreserver: FormantPreserver | null = null;
  /** One stretcher for all channels, or one for each. */
  private stretchers: StaticArray<Stretcher> = new StaticArray<Stretcher>(0);

  constructor(
    private settings: StretchSettings,
    pitch: f64,
  ) {
    super(settings.channels, new VariableResampler(16 + 8 * settings.precision));
    this.curve = new StretchCurve(pitch * settings.stretch);
    this.isStretchOnly = pitch == 1;
    this.highestPitch = pitch;
  }

  setCurve(points: usize, count: i32): void {
    const stretch = this.settings.stretch;
    this.isStretchOnly = false;
    this.highestPitch = clampRatio(floatAt(points, 1));
    this.curve = new StretchCurve(this.highestPitch * stretch, count);
    for (let point = 0; point < count; point++) {
      const pitch = clampRatio(floatAt(points, 2 * point + 1));
      this.curve.add(floatAt(points, 2 * point), pitch * stretch);
      this.highestPitch = Math.max(this.highestPitch, pitch);
    }
  }

  protected processInput(): void {
    if (this.stretchers.length == 0) this.makeStretchers();
    let inputEnd = this.finished ? Infinity : <f64>this.input.end;
    let source = this.input;
    const preserver = this.formantPreserver;
    if (preserver) {
      preserver.run(inputEnd, this.finished ? <f64>this.input.end : Infinity);
      this.input.discardBefore(<i64>preserver.earliestNeeded);
      source = preserver.output;
      if (!this.finished) inputEnd = <f64>source.end;
    }
    const end = this.finished ? this.positionAt(this.outputLength) + this.margin : Infinity;
    let earliestNeeded = Infinity;
    for (let i = 0; i < this.stretchers.length; i++) {
      this.stretchers[i].run(inputEnd, end);
      earliestNeeded = Math.min(earliestNeeded, this.stretchers[i].earliestNeeded);
    }
    source.discardBefore(<i64>earliestNeeded);
  }

  private makeStretchers(): void {
    const channels = this.settings.channels;
    const rate = this.settings.rate;
    let source = this.input;
    if (this.settings.preservesFormants && !this.isStretchOnly) {
      const size = frameSizeFor(rate, formantFrameSize);
      const preserver = new FormantPreserver(source, channels, size, rate, this.curve, this.settings.stretch);
      this.formantPreserver = preserver;
      source = preserver.output;
    }
    const group = this.settings.linked ? channels : 1;
    this.stretchers = new StaticArray<Stretcher>(channels / group);
    for (let i = 0; i < this.stretchers.length; i++) {
      this.stretchers[i] = this.makeStretcher(source, i * group, group);
    }
  }

  private makeStretcher(source: StreamBuffer, first: i32, channels: i32): Stretcher {
    const rate = this.settings.rate;
    const precision = this.settings.precision;
    const detector = new TransientDetector(source, first, channels, rate);
    if (this.settings.isSpeech) {
      const tolerance = speechTolerances[precision];
      const margin = <f64>rate * (tolerance + 0.004);
      const map = new TimeMap(this.curve, detector, margin, margin, 8 * margin);
      return new WsolaStretcher(source, first, channels, map, rate, tolerance);
    }
    const size = frameSizeFor(rate, musicFrameSize);
    const hop = windowLengthFor(size) / musicOverlaps[precision];
    // A bass frame should lie in the part after a transient that keeps its speed. The part before it can be short,
    // since windows are truncated at the transient.
    const map = new TimeMap(this.curve, detector, 0.5 * hop, Math.min(2 * hop, 0.2 * size), 2 * size);
    return new SpectralStretcher(source, first, channels, map, rate, size, hop);
  }

  protected get outputLength(): i64 {
    return <i64>Math.round(<f64>this.input.end * this.settings.stretch);
  }

  protected completeFrames(margin: f64): f64 {
    let end = Infinity;
    for (let i = 0; i < this.stretchers.length; i++) end = Math.min(end, <f64>this.stretchers[i].output.end);
    return this.curve.inputTimeAt(end - margin) * this.settings.stretch;
  }

  protected positionAt(frame: i64): f64 {
    return this.isStretchOnly ? <f64>frame : this.curve.outputTimeAt(<f64>frame / this.settings.stretch);
  }

  protected get maxSpeed(): f64 {
    return this.highestPitch;
  }

  protected get sourceCount(): i32 {
    return this.stretchers.length;
  }

  protected source(index: i32): StreamBuffer {
    return this.stretchers[index].output;
  }

  protected discardBefore(position: f64): void {
    for (let i = 0; i < this.stretchers.length; i++) this.stretchers[i].output.discardBefore(<i64>position);
  }
}

/** The frame size with the duration of `size` samples at 48 kHz, for sample rates from 6 kHz. */
function frameSizeFor(rate: f32, size: i32): i32 {
  const octaves = <i32>Math.round(Math.log2(rate / 48000));
  return octaves < 0 ? size >> min(3, -octaves) : size << octaves;
}
