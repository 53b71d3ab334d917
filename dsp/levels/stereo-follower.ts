import { StereoDetector } from './detector';
import { Follower } from './follower';
import { LevelCurve } from './level-curve';

/** Followers for two channels. Linked channels share the gains of the first one. */
export class StereoFollower {
  /** The gains of the last block. */
  left: usize = 0;
  right: usize = 0;
  private first: Follower;
  private second: Follower;

  constructor(rate: f32) {
    this.first = new Follower(rate);
    this.second = new Follower(rate, 1);
  }

  restart(gain: f64): void {
    this.first.restart(gain);
    this.second.restart(gain);
  }

  /** In ms. */
  set(attack: f32, release: f32): void {
    this.first.set(attack, release);
    this.second.set(attack, release);
  }

  /** Writes the gains for the latest levels of the detector, up to 256 frames. */
  follow(detector: StereoDetector, curve: LevelCurve, frames: i32): void {
    const wereLinked = this.left == this.right;
    if (wereLinked && !detector.isLinked) this.second.continueFrom(this.first);
    this.first.follow(detector.left, curve, frames);
    this.left = this.first.gains;
    this.right = this.left;
    if (detector.isLinked) return;
    this.second.follow(detector.right, curve, frames);
    this.right = this.second.gains;
  }
}
