import { StereoDetector } from './detector';
import { GainSmoother } from './gain-smoother';
import { LevelCurve } from './level-curve';

/** A gain smoother for each of two channels. Linked channels share the gains of the first one. */
export class StereoGainSmoother {
  /** The gains of the last block. */
  left: usize = 0;
  right: usize = 0;
  private first: GainSmoother;
  private second: GainSmoother;

  constructor(rate: f32) {
    this.first = new GainSmoother(rate);
    this.second = new GainSmoother(rate, 1);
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
  process(detector: StereoDetector, curve: LevelCurve, frames: i32): void {
    const wereLinked = this.left == this.right;
    if (wereLinked && !detector.isLinked) this.second.copyState(this.first);
    this.first.process(detector.left, curve, frames);
    this.left = this.first.gains;
    this.right = this.left;
    if (detector.isLinked) return;
    this.second.process(detector.right, curve, frames);
    this.right = this.second.gains;
  }
}
