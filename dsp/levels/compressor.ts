import { floatAt } from '../kit/floats';
import { StereoDetector } from './detector';
import { applyFactors, areAllZero, scaleDecibels, toFactors } from './gain-row';
import { Highest } from './highest';
import { CompressionCurve } from './level-curve';
import { Ramp } from './ramp';
import { StereoFollower } from './stereo-follower';

/** A compressor for two channels. */
export class Compressor {
  readonly curve: CompressionCurve = new CompressionCurve();
  /** The gain reduction, in dB. */
  readonly reduction: Highest = new Highest(0);
  /** The amount of compression, from 0 to 1. */
  readonly share: Ramp = new Ramp(1);
  /** The make-up gain, in dB. */
  readonly makeup: Ramp = new Ramp(0);
  private gains: StereoFollower;

  constructor(rate: f32) {
    this.gains = new StereoFollower(rate);
  }

  restart(): void {
    this.gains.restart(0);
    this.reduction.restart();
  }

  /** In ms. */
  setTimes(attack: f32, release: f32): void {
    this.gains.set(attack, release);
  }

  /** Works in place on up to 256 frames that the detector has measured. */
  process(left: usize, right: usize, detector: StereoDetector, frames: i32): void {
    this.gains.follow(detector, this.curve, frames);
    const leftGains = this.gains.left;
    const rightGains = this.gains.right;
    this.reduction.note(-min(floatAt(leftGains, frames - 1), floatAt(rightGains, frames - 1)));
    // Most tracks are quiet most of the time.
    const isIdle =
      this.makeup.isConstantAt(0) && areAllZero(leftGains, frames) && areAllZero(rightGains, frames);
    if (!isIdle) {
      this.finish(leftGains, frames);
      if (rightGains != leftGains) this.finish(rightGains, frames);
      applyFactors(left, leftGains, frames);
      applyFactors(right, rightGains, frames);
    }
    this.share.advance(frames);
    this.makeup.advance(frames);
  }

  private finish(gains: usize, frames: i32): void {
    scaleDecibels(gains, frames, this.share, this.makeup);
    toFactors(gains, frames);
  }
}
