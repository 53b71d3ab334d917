import { clamp } from '../kit/clamp';
import { DelayLine } from '../kit/delay-line';
import { FilterDesign } from '../kit/filter-design';
import { addFloats, copyFloats, floatAt, sanitizeSamples, setFloat } from '../kit/floats';
import { FractionalTap } from '../kit/fractional-tap';
import { Gain } from '../kit/gain';
import { Lfo, lfoFrames } from '../kit/lfo';
import { LinearRamp } from '../kit/linear-ramp';
import { allocateFloats } from '../kit/memory';
import { Saturation } from '../kit/saturation';
import { Sections } from '../kit/sections';
import { smoothstep } from '../kit/smoothstep';
import { ModulatedEffect } from './modulated-effect';

const mode = 0;
const dryLevel = 1;
const wetLevel = 2;
const time = 3;
const feedback = 4;
const trash = 5;
const spread = 6;
const lowCut = 7;
const highCut = 8;

const analog = 2;

const maxDelay: f32 = 8;
/** The additional delay of the right channel at a spread of 100 %, as a share of the delay. */
const spreadShare: f32 = 0.08;

/** Wow and flutter: the speed of a tape varies slowly with its reels, and faster with its capstan. In Hz. */
const slowFrequency = 0.6;
const fastFrequency = 5.3;
const fastShare: f32 = 0.2;
/** The largest deviation of the delay, as a share of it and in seconds. */
const maxFlutter: f32 = 0.003;
const maxFlutterSeconds: f32 = 0.0004;

/**
 * The delay ramps to a new value, which bends the pitch, as when a tape changes its speed. If it changes by more than
 * `maxRampedChange` seconds, the echo is faded out for a moment instead, and in again at the new delay.
 */
const rampSeconds: f32 = 0.3;
const maxRampedChange: f32 = 0.3;
const fadeSeconds: f32 = 0.02;

/** The drive of the saturation for each medium, and how much full Trash adds. */
const tapeDrive: f32 = 0.6;
const analogDrive: f32 = 0.9;
const trashDrive: f32 = 8;
const tubeBias: f32 = 0.4;

/**
 * Kind 62: a tape echo or a bucket-brigade delay. Every repeat is saturated and loses lows and highs. Tape has wow and
 * flutter, and with a tube an asymmetric saturation. The bucket-brigade device has a steady pitch, steeper filters and
 * an earlier saturation.
 */
export class AnalogDelay extends ModulatedEffect {
  private left: FeedbackLoop = new FeedbackLoop(this.rate);
  private right: FeedbackLoop = new FeedbackLoop(this.rate);
  private design: FilterDesign = new FilterDesign(this.rate);
  private filters: Sections = new Sections(4);
  private slowLfo: Lfo = new Lfo(this.rate);
  private fastLfo: Lfo = new Lfo(this.rate);
  private slowRow: usize = allocateFloats(lfoFrames);
  private fastRow: usize = allocateFloats(lfoFrames);
  private drive: f32 = 0;
  private bias: f32 = 0;

  clear(): void {
    super.clear();
    this.left.clear();
    this.right.clear();
    this.filters.clear();
    this.slowLfo.restart(0.25);
    this.fastLfo.restart(0.25);
  }

  tune(step: i32): void {
    const frames = this.rampFrames;
    const isAnalog = <i32>this.setting(mode) == analog;
    this.design.onePoleHighpass(this.filters.at(0), clamp(this.setting(lowCut), 10, 2000), frames);
    const edge = clamp(this.setting(highCut), 500, 20000);
    this.design.butterworth(this.filters, 1, edge, isAnalog ? 4 : 2, false, frames);
    if (!isAnalog) this.filters.at(2).rampToBypass(frames);
    this.design.restoreHighs(this.filters.at(3));

    const trashAmount = clamp(this.value(trash) / 100, 0, 1);
    const medium = clamp(this.value(mode), 0, <f32>analog);
    this.drive =
      tapeDrive +
      max<f32>(0, medium - 1) * (analogDrive - tapeDrive) +
      trashDrive * trashAmount * trashAmount;
    this.bias = (tubeBias * (1 - abs(medium - 1))) / this.drive;
    // Compensates the level that the saturation costs.
    const makeup = Mathf.sqrt(1 + 0.06 * this.drive * this.drive);
    const feedbackGain = clamp(this.value(feedback) / 100, 0, 2);
    const dry = clamp(this.value(dryLevel) / 100, 0, 2);
    const wet = clamp(this.value(wetLevel) / 100, 0, 2) * makeup;
    this.left.rampTo(dry, wet, feedbackGain, step);
    this.right.rampTo(dry, wet, feedbackGain, step);
  }

  protected updateModulation(): void {
    const targetDelay = (clamp(this.setting(time), 10, 8000) / 1000) * this.rate;
    const flutterAmount: f32 = 1 - clamp(this.value(mode) - 1, 0, 1);
    const rightRatio: f32 = 1 + spreadShare * clamp(this.setting(spread) / 100, 0, 2);
    this.left.head.setDelay(targetDelay, flutterAmount, this.isCleared);
    this.right.head.setDelay(rightRatio * targetDelay, flutterAmount, this.isCleared);
    this.slowLfo.setFrequency(slowFrequency);
    this.fastLfo.setFrequency(fastFrequency);
    this.slowLfo.writeSine(this.slowRow, 0);
    this.fastLfo.writeSine(this.fastRow, 0);
    this.slowLfo.advance();
    this.fastLfo.advance();
    for (let i = 0; i < lfoFrames; i++) {
      const slow: f32 = 2 * floatAt(this.slowRow, i) - 1;
      const fast: f32 = 2 * floatAt(this.fastRow, i) - 1;
      const flutter = slow + fastShare * (fast - slow);
      setFloat(this.left.delays, i, this.left.head.nextDelay(flutter));
      setFloat(this.right.delays, i, this.right.head.nextDelay(flutter));
    }
  }

  protected renderModulated(left: usize, right: usize, from: i32, count: i32): void {
    this.left.readEcho(from, count, this.drive, this.bias);
    this.right.readEcho(from, count, this.drive, this.bias);
    this.filters.process(this.left.echo, this.right.echo, count);
    this.left.mix(left, count);
    this.right.mix(right, count);
  }
}

/** The feedback loop of one channel. */
class FeedbackLoop {
  /** The delay of each of the next 32 samples, in frames. */
  delays: usize = allocateFloats(lfoFrames);
  echo: usize = allocateFloats(lfoFrames);
  private feedbackSamples: usize = allocateFloats(lfoFrames);
  private line: DelayLine;
  readonly head: PlaybackHead;
  private tap: FractionalTap = new FractionalTap();
  private saturation: Saturation = new Saturation();
  private dry: Gain = new Gain();
  private wet: Gain = new Gain();
  private feedbackGain: Gain = new Gain();

  constructor(rate: f32) {
    this.head = new PlaybackHead(rate);
    const maxSeconds = maxDelay * (1 + 2 * spreadShare) * (1 + maxFlutter);
    this.line = new DelayLine(<i32>(maxSeconds * rate) + lfoFrames);
  }

  clear(): void {
    this.line.clear();
    this.saturation.clear();
  }

  rampTo(dry: f32, wet: f32, feedbackGain: f32, frames: i32): void {
    this.dry.rampTo(dry, frames);
    this.wet.rampTo(wet, frames);
    this.feedbackGain.rampTo(feedbackGain, frames);
  }

  /** Reads the next samples of the echo from the delay line, and saturates them. */
  readEcho(from: i32, count: i32, drive: f32, bias: f32): void {
    for (let i = 0; i < count; i++) {
      // The saturation adds half a sample of delay.
      this.tap.setDelay(floatAt(this.delays, from + i) - <f32>i - 0.5);
      setFloat(this.echo, i, this.head.gain.next() * this.tap.read(this.line));
    }
    this.saturation.apply(this.echo, count, drive, bias);
  }

  /** Writes the input and the feedback to the delay line, and mixes the input with the echo. */
  mix(samples: usize, count: i32): void {
    copyFloats(this.feedbackSamples, this.echo, count);
    this.feedbackGain.apply(this.feedbackSamples, count);
    addFloats(this.feedbackSamples, samples, count);
    sanitizeSamples(this.feedbackSamples, count);
    this.line.write(this.feedbackSamples, count);
    this.dry.apply(samples, count);
    this.wet.apply(this.echo, count);
    addFloats(samples, this.echo, count);
  }
}

/** The playback head of a channel. */
class PlaybackHead {
  /** 0 while the delay jumps. */
  readonly gain: LinearRamp = new LinearRamp();
  private fadePosition: f32 = 1;
  /** The current delay and its target, in frames. */
  private currentDelay: f32 = 0;
  private targetDelay: f32 = 0;
  private delayRamp: LinearRamp = new LinearRamp();
  private flutterRamp: LinearRamp = new LinearRamp();

  constructor(private rate: f32) {}

  /** Computes the next 32 frames of the ramp to a delay in frames. `flutterAmount` is that of wow and flutter. */
  setDelay(delay: f32, flutterAmount: f32, atOnce: bool): void {
    const isFar = abs(delay - this.targetDelay) > maxRampedChange * this.rate;
    const jumps = atOnce || (isFar && this.fadePosition == 0);
    const smoothing: f32 = 1 - Mathf.exp((-2 * <f32>lfoFrames) / (rampSeconds * this.rate));
    if (jumps) this.currentDelay = this.targetDelay = delay;
    else if (!isFar) this.targetDelay += smoothing * (delay - this.targetDelay);
    this.currentDelay += smoothing * (this.targetDelay - this.currentDelay);
    this.delayRamp.rampTo(this.currentDelay, jumps);
    this.flutterRamp.rampTo(
      flutterAmount * min(maxFlutter * this.currentDelay, maxFlutterSeconds * this.rate),
      jumps,
    );
    const step = <f32>lfoFrames / (fadeSeconds * this.rate);
    this.fadePosition = atOnce ? 1 : clamp(this.fadePosition + (isFar && !jumps ? -step : step), 0, 1);
    this.gain.rampTo(smoothstep(this.fadePosition), atOnce);
  }

  nextDelay(flutter: f32): f32 {
    return this.delayRamp.next() + this.flutterRamp.next() * flutter;
  }
}
