import { clamp } from '../kit/clamp';
import { floatAt, setFloat } from '../kit/floats';
import { Lfo, lfoFrames } from '../kit/lfo';
import { LinearRamp } from '../kit/linear-ramp';
import { allocateFloats } from '../kit/memory';
import { Comb } from '../modulation/comb';
import { FeedbackMix } from '../modulation/feedback-mix';
import { TransientBoost } from '../modulation/transient-boost';
import { SweptEffect } from './swept-effect';

const mode = 0;
const speed = 1;
const width = 2;
const intensity = 3;
const transience = 4;
const mix = 5;

/** The centre of the chorus's sweep, the start of the flanger's, and the range of both, in ms. */
const chorusDelay: f32 = 17;
const chorusWay: f32 = 18;
const flangerDelay: f32 = 0.3;
const flangerWay: f32 = 5.5;
const longestDelay: f32 = 26;
const slowest: f32 = 0.05;
const fastest: f32 = 10;
/**
 * The highest pitch deviation of the chorus, and the product of its range in ms and its frequency in Hz that causes it.
 */
const mostBend: f32 = 0.03;
const mostMotion: f32 = (1000 * mostBend) / <f32>Math.PI;
/** The time constant with which the range of the chorus changes, smoothed by two one-pole filters in series. */
const settlingSeconds: f32 = 0.03;

/** Kind 73: a chorus or a flanger with one delayed copy per channel. Transience emphasizes attacks in the copies. */
export class ChorusFlanger extends SweptEffect {
  private left: Comb = new Comb(<i32>((longestDelay / 1000) * this.rate) + 2);
  private right: Comb = new Comb(<i32>((longestDelay / 1000) * this.rate) + 2);
  private sweep: Lfo = new Lfo(this.rate);
  /** The range of the chorus's sweep in ms, and its target. */
  private chorusRange: f32 = 0;
  private nextRange: f32 = 0;
  private leftPlaces: usize = allocateFloats(lfoFrames);
  private rightPlaces: usize = allocateFloats(lfoFrames);
  private nearest: LinearRamp = new LinearRamp();
  private way: LinearRamp = new LinearRamp();
  private back: LinearRamp = new LinearRamp();
  private lift: LinearRamp = new LinearRamp();
  private attacks: TransientBoost = new TransientBoost(this.rate);
  private shares: FeedbackMix = new FeedbackMix();

  clear(): void {
    super.clear();
    this.left.clear();
    this.right.clear();
    this.attacks.clear();
    this.sweep.restart(0);
  }

  protected plan(): void {
    const fresh = this.fresh;
    const isFlanger = clamp(this.value(mode), 0, 1);
    const range = clamp(this.value(width) / 100, 0, 1);
    const chorusRange = this.followRange(chorusWay * range);
    const nearest =
      chorusDelay - chorusRange / 2 + isFlanger * (flangerDelay - chorusDelay + chorusRange / 2);
    const way = chorusRange + isFlanger * (flangerWay * range - chorusRange);
    const back = clamp(this.value(intensity) / 100, 0, 1) * 0.9 * (0.5 + 0.5 * isFlanger);
    this.nearest.rampTo((nearest / 1000) * this.rate, fresh);
    this.way.rampTo((way / 1000) * this.rate, fresh);
    this.back.rampTo(back, fresh);
    this.lift.rampTo(clamp(this.value(transience) / 100, 0, 1), fresh);
    this.shares.rampTo(clamp(this.value(mix) / 100, 0, 1), back, 1, fresh);
    // The current range limits the frequency of the chorus.
    const pace = clamp(this.value(speed), slowest, fastest);
    const calmPace = min(pace, mostMotion / max<f32>(chorusRange, 0.001));
    this.sweep.setFrequency(calmPace + isFlanger * (pace - calmPace));
    this.sweep.writeSine(this.leftPlaces, 0);
    this.sweep.writeSine(this.rightPlaces, 0.25);
    this.sweep.advance();
  }

  /** Smooths the range of the chorus towards `widest`, or towards what its frequency allows. */
  private followRange(widest: f32): f32 {
    const wanted = min(widest, mostMotion / clamp(this.setting(speed), slowest, fastest));
    const share: f32 = this.fresh ? 1 : <f32>lfoFrames / (settlingSeconds * this.rate);
    this.nextRange += share * (wanted - this.nextRange);
    this.chorusRange += share * (this.nextRange - this.chorusRange);
    return this.chorusRange;
  }

  protected renderPlanned(left: usize, right: usize, from: i32, count: i32): void {
    for (let i = 0; i < count; i++) {
      const frame = from + i;
      const nearest = this.nearest.next();
      const way = this.way.next();
      const back = this.back.next();
      const dry = this.shares.dry.next();
      const wet = this.shares.wet.next();
      const leftSample = floatAt(left, i);
      const rightSample = floatAt(right, i);
      const lift = this.attacks.next(max(abs(leftSample), abs(rightSample)), this.lift.next());
      const leftCopy = this.left.next(
        lift * leftSample,
        nearest + way * floatAt(this.leftPlaces, frame),
        back,
        1,
      );
      const rightCopy = this.right.next(
        lift * rightSample,
        nearest + way * floatAt(this.rightPlaces, frame),
        back,
        1,
      );
      setFloat(left, i, dry * leftSample + wet * leftCopy);
      setFloat(right, i, dry * rightSample + wet * rightCopy);
    }
  }
}
