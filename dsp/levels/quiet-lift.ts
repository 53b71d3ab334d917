import { setFloat } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { StereoDetector } from './detector';
import { DrawnCurve } from './drawn-curve';
import { Follower } from './follower';
import { applyFactors, scaleDecibels, toFactors } from './gain-row';
import { Ramp } from './ramp';

/** Points of the transfer curve, in dB. Quiet passages are raised by at most 12 dB, loud ones and noise are not. */
const levels: StaticArray<f32> = [-100, -100, -80, -80, -62, -50, -44, -32, -20, -20, 0, 0];

/** In ms. */
const attack: f32 = 10;
const release: f32 = 400;

/** Upward compression of two linked channels. */
export class QuietLift {
  /** The amount of compression, from 0 to 1. */
  readonly share: Ramp = new Ramp(0);
  private none: Ramp = new Ramp(0);
  private detector: StereoDetector;
  private curve: DrawnCurve = new DrawnCurve();
  private follower: Follower;

  constructor(rate: f32) {
    this.detector = new StereoDetector(rate);
    this.follower = new Follower(rate);
    this.detector.set(1, 1);
    this.follower.set(attack, release);
    const points = allocateFloats(levels.length);
    for (let i = 0; i < levels.length; i++) setFloat(points, i, levels[i]);
    this.curve.aim(points, levels.length / 2);
    this.curve.glide(0, 0);
  }

  restart(): void {
    this.detector.restart();
    this.follower.restart(0);
  }

  /** Works in place on up to 256 frames. */
  process(left: usize, right: usize, frames: i32): void {
    this.detector.measure(left, right, frames);
    this.follower.follow(this.detector.left, this.curve, frames);
    const gains = this.follower.gains;
    scaleDecibels(gains, frames, this.share, this.none);
    toFactors(gains, frames);
    applyFactors(left, gains, frames);
    applyFactors(right, gains, frames);
    this.share.advance(frames);
  }
}
