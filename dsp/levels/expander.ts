import { floatAt } from '../kit/floats';
import { StereoDetector } from './detector';
import { Follower } from './follower';
import { applyFactors, easeFactors } from './gain-row';
import { Highest } from './highest';
import { ExpansionCurve } from './level-curve';
import { Ramp } from './ramp';

/** Turns two channels further down where they are soft. */
export class Expander {
  readonly curve: ExpansionCurve = new ExpansionCurve();
  /** How far it turns the channel down that it leaves louder, in dB. */
  readonly reduction: Highest = new Highest(0);
  /** How much of its work it does, from 0 to 1. */
  readonly share: Ramp = new Ramp(1);
  private left: Follower;
  private right: Follower;

  constructor(rate: f32) {
    this.left = new Follower(rate);
    this.right = new Follower(rate);
  }

  restart(): void {
    this.left.restart(1);
    this.right.restart(1);
    this.reduction.restart();
  }

  /** In ms: how fast it lets a sound through, and how fast it turns down after it. */
  setTimes(attack: f32, release: f32): void {
    this.left.set(attack, release);
    this.right.set(attack, release);
  }

  /** Works in place on up to 256 frames that the detector has measured. */
  process(left: usize, right: usize, detector: StereoDetector, frames: i32): void {
    this.left.follow(detector.left, this.curve, frames);
    this.right.follow(detector.right, this.curve, frames);
    const factor = max(floatAt(this.left.gains, frames - 1), floatAt(this.right.gains, frames - 1));
    this.reduction.note(-20 * Mathf.log10(max<f32>(1e-6, factor)));
    this.apply(left, this.left.gains, frames);
    this.apply(right, this.right.gains, frames);
    this.share.advance(frames);
  }

  private apply(samples: usize, factors: usize, frames: i32): void {
    easeFactors(factors, frames, this.share);
    applyFactors(samples, factors, frames);
  }
}
