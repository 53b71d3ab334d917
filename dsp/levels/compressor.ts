import { floatAt } from '../kit/floats';
import { StereoDetector } from './detector';
import { Follower } from './follower';
import { applyFactors, scaleDecibels, toFactors } from './gain-row';
import { Highest } from './highest';
import { CompressionCurve } from './level-curve';
import { Ramp } from './ramp';

/** Turns two channels down where they are louder than its curve allows. */
export class Compressor {
  readonly curve: CompressionCurve = new CompressionCurve();
  /** How far it turns down, in dB. */
  readonly reduction: Highest = new Highest(0);
  /** How much of its work it does, from 0 to 1. */
  readonly share: Ramp = new Ramp(1);
  /** What it adds to the level, in dB. */
  readonly makeup: Ramp = new Ramp(0);
  private left: Follower;
  private right: Follower;

  constructor(rate: f32) {
    this.left = new Follower(rate);
    this.right = new Follower(rate);
  }

  restart(): void {
    this.left.restart(0);
    this.right.restart(0);
    this.reduction.restart();
  }

  /** In ms. */
  setTimes(attack: f32, release: f32): void {
    this.left.set(attack, release);
    this.right.set(attack, release);
  }

  /** Works in place on up to 256 frames that the detector has measured. */
  process(left: usize, right: usize, detector: StereoDetector, frames: i32): void {
    this.left.follow(detector.left, this.curve, frames);
    this.right.follow(detector.right, this.curve, frames);
    const leftGains = this.left.gains;
    const rightGains = this.right.gains;
    this.reduction.note(-min(floatAt(leftGains, frames - 1), floatAt(rightGains, frames - 1)));
    this.apply(left, leftGains, frames);
    this.apply(right, rightGains, frames);
    this.share.advance(frames);
    this.makeup.advance(frames);
  }

  private apply(samples: usize, gains: usize, frames: i32): void {
    scaleDecibels(gains, frames, this.share, this.makeup);
    toFactors(gains, frames);
    applyFactors(samples, gains, frames);
  }
}
