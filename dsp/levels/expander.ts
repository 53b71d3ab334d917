import { floatAt } from '../kit/floats';
import { StereoDetector } from './detector';
import { applyFactors, easeFactors } from './gain-row';
import { Highest } from './highest';
import { ExpansionCurve } from './level-curve';
import { Ramp } from './ramp';
import { StereoFollower } from './stereo-follower';

/** Turns two channels further down where they are soft. */
export class Expander {
  readonly curve: ExpansionCurve = new ExpansionCurve();
  /** How far it turns the channel down that it leaves louder, in dB. */
  readonly reduction: Highest = new Highest(0);
  /** How much of its work it does, from 0 to 1. */
  readonly share: Ramp = new Ramp(1);
  private factors: StereoFollower;

  constructor(rate: f32) {
    this.factors = new StereoFollower(rate);
  }

  restart(): void {
    this.factors.restart(1);
    this.reduction.restart();
  }

  /** In ms: how fast it lets a sound through, and how fast it turns down after it. */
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
