import { floatAt } from '../kit/floats';
import { StereoDetector } from './detector';
import { applyFactors, areAllZero, scaleDecibels, toFactors } from './gain-row';
import { CompressionCurve } from './level-curve';
import { PeakHold } from './peak-hold';
import { Ramp } from './ramp';
import { StereoGainSmoother } from './stereo-gain-smoother';

/** A compressor for two channels. */
export class Compressor {
  readonly curve: CompressionCurve = new CompressionCurve();
  /** The gain reduction, in dB. */
  readonly reduction: PeakHold = new PeakHold(0);
  /** The amount of compression, from 0 to 1. */
  readonly amount: Ramp = new Ramp(1);
  /** The make-up gain, in dB. */
  readonly makeup: Ramp = new Ramp(0);
  private smoother: StereoGainSmoother;

  constructor(rate: f32) {
    this.smoother = new StereoGainSmoother(rate);
  }

  restart(): void {
    this.smoother.restart(0);
    this.reduction.restart();
  }

  /** In ms. */
  setTimes(attack: f32, release: f32): void {
    this.smoother.set(attack, release);
  }

  /** Works in place on up to 256 frames that the detector has measured. */
  process(left: usize, right: usize, detector: StereoDetector, frames: i32): void {
    this.smoother.process(detector, this.curve, frames);
    const leftGains = this.smoother.left;
    const rightGains = this.smoother.right;
    this.reduction.add(-min(floatAt(leftGains, frames - 1), floatAt(rightGains, frames - 1)));
    // Most tracks are quiet most of the time.
    const isIdle =
      this.makeup.isConstantAt(0) && areAllZero(leftGains, frames) && areAllZero(rightGains, frames);
    if (!isIdle) {
      this.finishGains(leftGains, frames);
      if (rightGains != leftGains) this.finishGains(rightGains, frames);
      applyFactors(left, leftGains, frames);
      applyFactors(right, rightGains, frames);
    }
    this.amount.advance(frames);
    this.makeup.advance(frames);
  }

  private finishGains(gains: usize, frames: i32): void {
    scaleDecibels(gains, frames, this.amount, this.makeup);
    toFactors(gains, frames);
  }
}
