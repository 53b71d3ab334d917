import { clamp } from '../kit/clamp';
import { floatAt, setFloat } from '../kit/floats';
import { Lfo, lfoFrames } from '../kit/lfo';
import { LinearRamp } from '../kit/linear-ramp';
import { allocateFloats } from '../kit/memory';
import { Comb } from '../modulation/comb';
import { FeedbackMix } from '../modulation/feedback-mix';
import { TransientBoost } from '../modulation/transient-boost';
import { ModulatedEffect } from './modulated-effect';

const mode = 0;
const speed = 1;
const width = 2;
const intensity = 3;
const transience = 4;
const mix = 5;

/** The centre of the chorus's sweep, the start of the flanger's, and the range of both, in ms. */
const chorusDelay: f32 = 17;
const chorusSweep: f32 = 18;
const flangerDelay: f32 = 0.3;
const flangerSweep: f32 = 5.5;
const maxDelay: f32 = 26;
const minSpeed: f32 = 0.05;
const maxSpeed: f32 = 10;
/**
 * The highest pitch deviation of the chorus. Its sweep reaches that if the range in ms times the frequency in Hz is
 * `maxRangeSpeed`.
 */
const maxPitchDeviation: f32 = 0.03;
const maxRangeSpeed: f32 = (1000 * maxPitchDeviation) / <f32>Math.PI;
/** The time constant with which the range of the chorus changes, smoothed by two one-pole filters in series. */
const settlingSeconds: f32 = 0.03;

/** Kind 73: a chorus or a flanger with one delayed copy per channel. Transience emphasizes attacks in the copies. */
export class ChorusFlanger extends ModulatedEffect {
  private left: Comb = new Comb(<i32>((maxDelay / 1000) * this.rate) + 2);
  private right: Comb = new Comb(<i32>((maxDelay / 1000) * this.rate) + 2);
  private lfo: Lfo = new Lfo(this.rate);
  /** The range of the chorus's sweep in ms, and its target. */
  private chorusRange: f32 = 0;
  private nextRange: f32 = 0;
  private leftPositions: usize = allocateFloats(lfoFrames);
  private rightPositions: usize = allocateFloats(lfoFrames);
  private minDelay: LinearRamp = new LinearRamp();
  private sweepRange: LinearRamp = new LinearRamp();
  private feedbackGain: LinearRamp = new LinearRamp();
  private transientGain: LinearRamp = new LinearRamp();
  private transientBoost: TransientBoost = new TransientBoost(this.rate);
  private feedbackMix: FeedbackMix = new FeedbackMix();

  clear(): void {
    super.clear();
    this.left.clear();
    this.right.clear();
    this.transientBoost.clear();
    this.lfo.restart(0);
  }

  protected updateModulation(): void {
    const atOnce = this.isCleared;
    const isFlanger = clamp(this.value(mode), 0, 1);
    const range = clamp(this.value(width) / 100, 0, 1);
    const chorusRange = this.smoothRange(chorusSweep * range);
    const minDelay =
      chorusDelay - chorusRange / 2 + isFlanger * (flangerDelay - chorusDelay + chorusRange / 2);
    const sweepRange = chorusRange + isFlanger * (flangerSweep * range - chorusRange);
    const feedbackGain = clamp(this.value(intensity) / 100, 0, 1) * 0.9 * (0.5 + 0.5 * isFlanger);
    this.minDelay.rampTo((minDelay / 1000) * this.rate, atOnce);
    this.sweepRange.rampTo((sweepRange / 1000) * this.rate, atOnce);
    this.feedbackGain.rampTo(feedbackGain, atOnce);
    this.transientGain.rampTo(clamp(this.value(transience) / 100, 0, 1), atOnce);
    this.feedbackMix.rampTo(clamp(this.value(mix) / 100, 0, 1), feedbackGain, 1, atOnce);
    // The current range limits the frequency of the chorus.
    const frequency = clamp(this.value(speed), minSpeed, maxSpeed);
    const chorusFrequency = min(frequency, maxRangeSpeed / max<f32>(chorusRange, 0.001));
    this.lfo.setFrequency(chorusFrequency + isFlanger * (frequency - chorusFrequency));
    this.lfo.writeSine(this.leftPositions, 0);
    this.lfo.writeSine(this.rightPositions, 0.25);
    this.lfo.advance();
  }

  /** Smooths the range of the chorus towards `target`, or towards what its frequency allows. */
  private smoothRange(target: f32): f32 {
    const limited = min(target, maxRangeSpeed / clamp(this.setting(speed), minSpeed, maxSpeed));
    const smoothing: f32 = this.isCleared ? 1 : <f32>lfoFrames / (settlingSeconds * this.rate);
    this.nextRange += smoothing * (limited - this.nextRange);
    this.chorusRange += smoothing * (this.nextRange - this.chorusRange);
    return this.chorusRange;
  }

  protected renderModulated(left: usize, right: usize, from: i32, count: i32): void {
    for (let i = 0; i < count; i++) {
      const frame = from + i;
      const minDelay = this.minDelay.next();
      const sweepRange = this.sweepRange.next();
      const feedbackGain = this.feedbackGain.next();
      const dry = this.feedbackMix.dry.next();
      const wet = this.feedbackMix.wet.next();
      const leftSample = floatAt(left, i);
      const rightSample = floatAt(right, i);
      const transientGain = this.transientBoost.next(
        max(abs(leftSample), abs(rightSample)),
        this.transientGain.next(),
      );
      const leftCopy = this.left.next(
        transientGain * leftSample,
        minDelay + sweepRange * floatAt(this.leftPositions, frame),
        feedbackGain,
        1,
      );
      const rightCopy = this.right.next(
        transientGain * rightSample,
        minDelay + sweepRange * floatAt(this.rightPositions, frame),
        feedbackGain,
        1,
      );
      setFloat(left, i, dry * leftSample + wet * leftCopy);
      setFloat(right, i, dry * rightSample + wet * rightCopy);
    }
  }
}
