import { setFloat } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { StereoDetector } from './detector';
import { DrawnCurve } from './drawn-curve';
import { applyFactors, scaleDecibels, toFactors } from './gain-row';
import { GainSmoother } from './gain-smoother';
import { Ramp } from './ramp';

/** Points of the transfer curve, in dB. Quiet passages are raised by at most 12 dB, loud ones and noise are not. */
const levels: StaticArray<f32> = [-100, -100, -80, -80, -62, -50, -44, -32, -20, -20, 0, 0];

/** In ms. */
const attack: f32 = 10;
const release: f32 = 400;

/** Upward compression of two linked channels. */
export class UpwardCompressor {
  /** The amount of compression, from 0 to 1. */
  readonly amount: Ramp = new Ramp(0);
  private noOffset: Ramp = new Ramp(0);
  private detector: StereoDetector;
  private curve: DrawnCurve = new DrawnCurve();
  private smoother: GainSmoother;

  constructor(rate: f32) {
    this.detector = new StereoDetector(rate);
    this.smoother = new GainSmoother(rate);
    this.detector.set(1, 1);
    this.smoother.set(attack, release);
    const points = allocateFloats(levels.length);
    for (let i = 0; i < levels.length; i++) setFloat(points, i, levels[i]);
    this.curve.setPoints(points, levels.length / 2);
    this.curve.advanceRamp(0, 0);
  }

  restart(): void {
    this.detector.restart();
    this.smoother.restart(0);
  }

  /** Works in place on up to 256 frames. */
  process(left: usize, right: usize, frames: i32): void {
    this.detector.measure(left, right, frames);
    this.smoother.process(this.detector.left, this.curve, frames);
    const gains = this.smoother.gains;
    scaleDecibels(gains, frames, this.amount, this.noOffset);
    toFactors(gains, frames);
    applyFactors(left, gains, frames);
    applyFactors(right, gains, frames);
    this.amount.advance(frames);
  }
}
