import { floatAt, setFloat } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { Detector, levelPiece, StereoDetector } from './detector';
import { shareIn } from './follower';
import { applyFactors, easeFactors } from './gain-row';
import { Ramp } from './ramp';

/** A noise gate for two channels. It starts open, so that no selection fades in. */
export class Gate {
  /** The amount of gating, from 0 to 1. */
  readonly share: Ramp = new Ramp(1);
  private left: Latch;
  private right: Latch;
  private factors: usize = allocateFloats(levelPiece);

  constructor(rate: f32) {
    this.left = new Latch(rate);
    this.right = new Latch(rate);
  }

  restart(): void {
    this.left.restart();
    this.right.restart();
  }

  /** The threshold is in dB, the times are in ms. */
  set(threshold: f32, attack: f32, release: f32, hold: f32): void {
    this.left.set(threshold, attack, release, hold);
    this.right.set(threshold, attack, release, hold);
  }

  get isOpen(): bool {
    return this.left.isOpen || this.right.isOpen;
  }

  /** Works in place on up to 256 frames that the detector has measured. */
  process(left: usize, right: usize, detector: StereoDetector, frames: i32): void {
    this.pass(left, detector.left, this.left, frames);
    this.pass(right, detector.right, this.right, frames);
    this.share.advance(frames);
  }

  private pass(samples: usize, levels: Detector, latch: Latch, frames: i32): void {
    latch.follow(levels.held, this.factors, frames);
    easeFactors(this.factors, frames, this.share);
    applyFactors(samples, this.factors, frames);
  }
}

class Latch {
  private threshold: f32 = 0;
  private opening: f64 = 1;
  private closing: f64 = 1;
  private hold: i32 = 0;
  /** Frames until it closes. */
  private rest: i32 = i32.MAX_VALUE;
  private factor: f64 = 1;

  constructor(private rate: f32) {}

  restart(): void {
    this.factor = 1;
    this.rest = i32.MAX_VALUE;
  }

  set(threshold: f32, attack: f32, release: f32, hold: f32): void {
    this.threshold = threshold;
    this.opening = shareIn(attack, this.rate);
    this.closing = shareIn(release, this.rate);
    this.hold = <i32>(hold * 0.001 * this.rate) + 1;
  }

  get isOpen(): bool {
    return this.rest > 0;
  }

  /** Writes the factor for each sample from the levels there. */
  follow(levels: usize, factors: usize, count: i32): void {
    let factor = this.factor;
    for (let i = 0; i < count; i++) {
      this.rest = floatAt(levels, i) >= this.threshold ? this.hold : max(0, min(this.rest, this.hold) - 1);
      factor += this.rest > 0 ? (1 - factor) * this.opening : -factor * this.closing;
      setFloat(factors, i, <f32>factor);
    }
    this.factor = factor < 1e-12 ? 0 : factor;
  }
}
