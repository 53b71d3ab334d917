import { floatAt } from '../kit/floats';
import { StereoDetector } from './detector';
import { applyFactors, scaleFactors } from './gain-row';
import { ExpansionCurve } from './level-curve';
import { PeakHold } from './peak-hold';
import { Ramp } from './ramp';
import { StereoGainSmoother } from './stereo-gain-smoother';

/** A downward expander for two channels. */
export class Expander {
  readonly curve: ExpansionCurve = new ExpansionCurve();
  /** The gain reduction of the channel with less of it, in dB. */
  readonly reduction: PeakHold = new PeakHold(0);
  /** The amount of expansion, from 0 to 1. */
  readonly amount: Ramp = new Ramp(1);
  private smoother: StereoGainSmoother;

  constructor(rate: f32) {
    this.smoother = new StereoGainSmoother(rate);
  }

  restart(): void {
    this.smoother.restart(1);
    this.reduction.restart();
  }

  /** In ms. */
  setTimes(attack: f32, release: f32): void {
    this.smoother.set(attack, release);
  }

  /** Works in place on up to 256 frames that the detector has measured. */
  process(left: usize, right: usize, detector: StereoDetector, frames: i32): void {
    this.smoother.process(detector, this.curve, frames);
    const leftFactors = this.smoother.left;
    const rightFactors = this.smoother.right;
    const loudest = max(floatAt(leftFactors, frames - 1), floatAt(rightFactors, frames - 1));
    this.reduction.add(-20 * Mathf.log10(max<f32>(1e-6, loudest)));
    scaleFactors(leftFactors, frames, this.amount);
    if (rightFactors != leftFactors) scaleFactors(rightFactors, frames, this.amount);
    applyFactors(left, leftFactors, frames);
    applyFactors(right, rightFactors, frames);
    this.amount.advance(frames);
  }
}
