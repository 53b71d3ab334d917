import { floatAt } from '../kit/floats';
import { StereoDetector } from './detector';
import { applyFactors, easeFactors } from './gain-row';
import { Highest } from './highest';
import { ExpansionCurve } from './level-curve';
import { Ramp } from './ramp';
import { StereoFollower } from './stereo-follower';

/** A downward expander for two channels. */
export class Expander {
  readonly curve: ExpansionCurve = new ExpansionCurve();
  /** The gain reduction of the channel with less of it, in dB. */
  readonly reduction: Highest = new Highest(0);
  /** The amount of expansion, from 0 to 1. */
  readonly share: Ramp = new Ramp(1);
  private factors: StereoFollower;

  constructor(rate: f32) {
    this.factors = new StereoFollower(rate);
  }

  restart(): void {
    this.factors.restart(1);
    this.reduction.restart();
  }

  /** In ms. */
  setTimes(attack: f32, release: f32): void {
    this.factors.set(attack, release);
  }

  /** Works in place on up to 256 frames that the detector has measured. */
  process(left: usize, right: usize, detector: StereoDetector, frames: i32): void {
    this.factors.follow(detector, this.curve, frames);
    const leftFactors = this.factors.left;
    const rightFactors = this.factors.right;
    const loudest = max(floatAt(leftFactors, frames - 1), floatAt(rightFactors, frames - 1));
    this.reduction.note(-20 * Mathf.log10(max<f32>(1e-6, loudest)));
    easeFactors(leftFactors, frames, this.share);
    if (rightFactors != leftFactors) easeFactors(rightFactors, frames, this.share);
    applyFactors(left, leftFactors, frames);
    applyFactors(right, rightFactors, frames);
    this.share.advance(frames);
  }
}
