import { copyFloats, floatAt, multiplyFloats, setFloat } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { dotProduct } from './correlation';
import { PhaseIntegrator } from './phase-integrator';
import { paddingBins, Stft } from './stft';
import { StreamBuffer } from './stream-buffer';
import { TimeMap } from './time-map';
import { noTransient } from './transient-detector';

/** The limit for the stretch of phase differences between bins. Above it, components would leave their frame. */
const maxStretch: f64 = 2;

/** The fade of windows that are truncated at a transient, and its distance before the transient, in seconds. */
const fadeSeconds: f32 = 0.003;
const leadSeconds: f32 = 0.0005;

/** The growth in power from which on a bin belongs to a transient. Others are notes that continue. */
const bassTransientRatio: f32 = 2;
const trebleTransientRatio: f32 = 4;

/** The crossover between bass and treble, in Hz. */
const crossoverStart: f32 = 200;
const crossoverEnd: f32 = 400;

/**
 * A phase vocoder for the bass or for the frequencies above it. Windows are truncated at transients, since frames that
 * contain the signal on both sides would smear them.
 */
export class PhaseVocoder {
  private stft: Stft;
  private phases: PhaseIntegrator;
  /** The gain of each bin in the crossover. */
  private crossoverGains: usize;
  /**
   * The spectra of the previous frame, of the input one hop before the current frame, of the current frame, and of its
   * output.
   */
  private previous: usize;
  private reference: usize;
  private current: usize;
  private rotated: usize;
  /** The windows of the previous and of the current frame. */
  private previousWindow: usize;
  private window: usize;
  private lead: f64;
  private fadeLength: i32;
  private position: i64 = 0;
  private started: bool = false;
  /** The last transient that frames have passed. */
  private passedTransient: f64 = 0;
  /** The last two transients that `truncatesAt` was called for, and its cached results. */
  private lastTransient: f64 = noTransient;
  private truncatesLast: bool;
  private earlierTransient: f64 = noTransient;
  private truncatesEarlier: bool = false;

  constructor(
    input: StreamBuffer,
    firstChannel: i32,
    private channels: i32,
    private map: TimeMap,
    rate: f32,
    size: i32,
    private hop: i32,
    sumLength: i32,
    private isBass: bool,
  ) {
    const stft = new Stft(input, firstChannel, channels, size, sumLength);
    const bins = isBass ? min(stft.bins, <i32>((crossoverEnd * <f32>size) / rate) + 2) : stft.bins;
    this.stft = stft;
    this.truncatesLast = !isBass;
    this.lead = <f64>(leadSeconds * rate);
    this.fadeLength = max(1, <i32>(fadeSeconds * rate));
    this.phases = new PhaseIntegrator(bins);
    this.crossoverGains = allocateFloats(bins + paddingBins);
    for (let bin = 0; bin < bins; bin++) {
      const frequency = (<f32>bin * rate) / <f32>size;
      const treble = max<f32>(0, min<f32>(1, (frequency - crossoverStart) / (crossoverEnd - crossoverStart)));
      setFloat(this.crossoverGains, bin, isBass ? <f32>1 - treble : treble);
    }
    this.previous = stft.allocateSpectra();
    this.reference = stft.allocateSpectra();
    this.current = stft.allocateSpectra();
    this.rotated = stft.allocateSpectra();
    this.previousWindow = allocateFloats(stft.windowLength);
    this.window = allocateFloats(stft.windowLength);
  }

  /**
   * Adds the input around `position` to the output around `outputTime`. If `bass` has just processed the same position,
   * its phases are used for the frequencies that both process.
   */
  processFrame(position: i64, outputTime: f64, bass: PhaseVocoder | null): void {
    const spectra = this.previous;
    this.previous = this.current;
    this.current = spectra;
    const window = this.previousWindow;
    this.previousWindow = this.window;
    this.window = window;
    copyFloats(window, this.stft.window, this.stft.windowLength);
    const transient = this.map.transientBefore(<f64>position + this.lead);
    this.truncateWindowStart(transient, position, outputTime);
    this.truncateWindowEnd(this.map.transientAfter(<f64>position + this.lead), position, outputTime);
    this.stft.transform(position, this.current, window);
    // At the original speed, rotations don't change.
    if (this.started && position != this.position + this.hop) this.updatePhases(position, bass);
    if (transient > this.passedTransient) {
      this.passedTransient = transient;
      this.resetTransientPhases();
    }
    this.started = true;
    this.position = position;
    for (let c = 0; c < this.channels; c++) {
      const re = this.stft.re(this.rotated, c);
      const im = this.stft.im(this.rotated, c);
      this.phases.rotate(this.stft.re(this.current, c), this.stft.im(this.current, c), re, im);
      multiplyFloats(re, this.crossoverGains, this.phases.bins);
      multiplyFloats(im, this.crossoverGains, this.phases.bins);
    }
    this.stft.overlapAdd(this.rotated, this.hop, window);
  }

  /** Adds output to a row, beginning `from` samples after the first complete one. */
  read(channel: i32, from: i32, target: usize, count: i32): void {
    this.stft.read(channel, from, target, count);
  }

  /** Truncates the window at the transient before its centre. */
  private truncateWindowStart(transient: f64, position: i64, outputTime: f64): void {
    const inputDistance = <f64>position - transient;
    const outputDistance = outputTime - this.map.outputTimeOf(transient);
    // If a frame would place the transient at a wrong time, its window begins after the transient, which other frames
    // contain. The bass has too few frames for that.
    const skipped = this.isBass
      ? 0
      : Math.min(this.map.framesAfter, 2 * Math.abs(outputDistance - inputDistance));
    const distance = Math.min(inputDistance, outputDistance) + this.lead - skipped;
    const windowLength = this.stft.windowLength;
    const start = windowLength / 2 - <i32>Math.min(windowLength, Math.round(distance));
    if (start <= 0 || !this.truncatesAt(transient)) return;
    for (let i = min(start, windowLength) - 1; i >= 0; i--) this.fade(i, start - i);
  }

  /** Truncates the window at the transient after its centre. */
  private truncateWindowEnd(transient: f64, position: i64, outputTime: f64): void {
    if (transient == noTransient) return;
    const windowLength = this.stft.windowLength;
    const distance =
      Math.min(transient - <f64>position, this.map.outputTimeOf(transient) - outputTime) - this.lead;
    const end = windowLength / 2 + <i32>Math.min(windowLength, Math.round(distance)) - this.fadeLength;
    if (end >= windowLength || !this.truncatesAt(transient)) return;
    for (let i = max(0, end); i < windowLength; i++) this.fade(i, i - end);
  }

  private fade(i: i32, distance: i32): void {
    const gain = max<f32>(0, <f32>1 - <f32>distance / <f32>this.fadeLength);
    setFloat(this.window, i, floatAt(this.window, i) * gain);
  }

  /**
   * Whether windows are truncated at a transient. In the bass, they are only if its power rises there, since notes that
   * continue need whole windows.
   */
  private truncatesAt(transient: f64): bool {
    if (!this.isBass || transient == this.lastTransient) return this.truncatesLast;
    if (transient == this.earlierTransient) return this.truncatesEarlier;
    this.earlierTransient = this.lastTransient;
    this.truncatesEarlier = this.truncatesLast;
    this.lastTransient = transient;
    const windowLength = this.stft.windowLength;
    this.truncatesLast =
      this.powerAt(<i64>transient + windowLength / 4) >
      bassTransientRatio * this.powerAt(<i64>transient - windowLength / 2);
    return this.truncatesLast;
  }

  private powerAt(position: i64): f32 {
    this.stft.transform(position, this.reference);
    let sum: f32 = 0;
    for (let c = 0; c < this.channels; c++) {
      const re = this.stft.re(this.reference, c);
      const im = this.stft.im(this.reference, c);
      const count = this.phases.bins;
      sum += dotProduct(re, re, count) + dotProduct(im, im, count);
    }
    return sum;
  }

  /** Computes the synthesis phases of the current frame. */
  private updatePhases(position: i64, bass: PhaseVocoder | null): void {
    const stft = this.stft;
    stft.transform(position - this.hop, this.reference, this.previousWindow);
    this.phases.beginFrame();
    for (let c = 0; c < this.channels; c++) {
      this.phases.addChannel(
        stft.re(this.current, c),
        stft.im(this.current, c),
        stft.re(this.previous, c),
        stft.im(this.previous, c),
        stft.re(this.reference, c),
        stft.im(this.reference, c),
      );
    }
    const analysisHop = Math.max(1, <f64>(position - this.position));
    // In theory, phase differences grow by the whole ratio. Half of it sounds best.
    const stretch = 0.5 + 0.5 * Math.min(maxStretch, <f64>this.hop / analysisHop);
    this.phases.integrate(<f32>stretch, this.phaseSlope, bass ? bass.phases : null);
  }

  /**
   * The phase difference between bins that a truncated window causes, since its centroid is not the centre of the
   * frame.
   */
  private get phaseSlope(): f32 {
    const windowLength = this.stft.windowLength;
    let sum: f32 = 1e-9;
    let moment: f32 = 0;
    for (let i = 0; i < windowLength; i++) {
      const weight = floatAt(this.window, i);
      sum += weight;
      moment += weight * <f32>(i - windowLength / 2);
    }
    return (<f32>(-2 * Math.PI) * moment) / (sum * <f32>this.stft.size);
  }

  /** Resets the phases of a transient that has just begun. */
  private resetTransientPhases(): void {
    const stft = this.stft;
    this.phases.beginTransient();
    for (let c = 0; c < this.channels; c++) {
      this.phases.addTransientChannel(
        stft.re(this.previous, c),
        stft.im(this.previous, c),
        stft.re(this.current, c),
        stft.im(this.current, c),
      );
    }
    this.phases.resetPhases(this.isBass ? bassTransientRatio : trebleTransientRatio);
  }
}
