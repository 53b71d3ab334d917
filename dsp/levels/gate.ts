import { floatAt, setFloat } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { Detector, maxLevelFrames, StereoDetector } from './detector';
import { applyFactors, scaleFactors } from './gain-row';
import { smoothingCoefficient } from './gain-smoother';
import { Ramp } from './ramp';

/** A noise gate for two channels. It starts open, so that no selection fades in. */
export class Gate {
  /** The amount of gating, from 0 to 1. */
  readonly amount: Ramp = new Ramp(1);
  private left: GateEnvelope;
  private right: GateEnvelope;
  private factors: usize = allocateFloats(maxLevelFrames);

  constructor(rate: f32) {
    this.left = new GateEnvelope(rate);
    this.right = new GateEnvelope(rate);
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
    this.applyGate(left, detector.left, this.left, frames);
    this.applyGate(right, detector.right, this.right, frames);
    this.amount.advance(frames);
  }

  private applyGate(samples: usize, levels: Detector, envelope: GateEnvelope, frames: i32): void {
    envelope.writeFactors(levels.heldLevels, this.factors, frames);
    scaleFactors(this.factors, frames, this.amount);
    applyFactors(samples, this.factors, frames);
  }
}

class GateEnvelope {
  private threshold: f32 = 0;
  private attackCoefficient: f64 = 1;
  private releaseCoefficient: f64 = 1;
  private hold: i32 = 0;
  /** Frames until it closes. */
  private openFrames: i32 = i32.MAX_VALUE;
  private factor: f64 = 1;

  constructor(private rate: f32) {}

  restart(): void {
    this.factor = 1;
    this.openFrames = i32.MAX_VALUE;
  }

  set(threshold: f32, attack: f32, release: f32, hold: f32): void {
    this.threshold = threshold;
    this.attackCoefficient = smoothingCoefficient(attack, this.rate);
    this.releaseCoefficient = smoothingCoefficient(release, this.rate);
    this.hold = <i32>(hold * 0.001 * this.rate) + 1;
  }

  get isOpen(): bool {
    return this.openFrames > 0;
  }

  /** Writes the factor for each sample from the levels there. */
  writeFactors(levels: usize, factors: usize, count: i32): void {
    let factor = this.factor;
    for (let i = 0; i < count; i++) {
      this.openFrames =
        floatAt(levels, i) >= this.threshold ? this.hold : max(0, min(this.openFrames, this.hold) - 1);
      factor +=
        this.openFrames > 0 ? (1 - factor) * this.attackCoefficient : -factor * this.releaseCoefficient;
      setFloat(factors, i, <f32>factor);
    }
    this.factor = factor < 1e-12 ? 0 : factor;
  }
}
