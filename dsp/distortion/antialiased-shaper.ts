import { pointerTo } from '../kit/floats';
import { TransferCurve } from './transfer-curve';

/** Smaller differences are too inexact for a division. */
const minStep: f32 = 1e-6;

/** The averaging time of the level at full smoothing, in seconds. */
const maxAveragingSeconds: f32 = 0.05;

/**
 * A waveshaper with a curve for each half-wave. Returns only the difference to the input. Reduces aliasing by
 * antiderivative antialiasing after Parker, Zavalishin and Le Bivic: the output is the mean of the curve between two
 * samples. Its latency is a sample.
 */
export class AntialiasedShaper {
  /** The time constant of the averaged level in samples. 0: every sample is shaped on its own. */
  private averagedSamples: f64 = 0;
  private levelGain: f64 = 1;
  /** The increments of both per sample. */
  private averagingSlope: f64 = 0;
  private gainSlope: f64 = 0;
  private power: f64 = 0;
  /** The last sample before and after the drive, and its difference. */
  private last: f32 = 0;
  private lastDriven: f32 = 0;
  private lastChange: f32 = 0;

  constructor(
    private rate: f32,
    private upper: TransferCurve,
    private lower: TransferCurve,
  ) {}

  clear(): void {
    this.power = 0;
    this.last = 0;
    this.lastDriven = 0;
    this.lastChange = 0;
  }

  /**
   * Sets the smoothing from 0, where the curves shape every wave, to 1, where they only set the level, like a slow
   * compressor. Ramps for `count` samples. 0: at once.
   */
  setSmoothing(smoothing: f32, count: i32): void {
    const frames = <f64>(smoothing * smoothing * maxAveragingSeconds * this.rate);
    const memory = frames > 0 ? 1 / (1 - Math.exp(-1 / frames)) - 1 : 0;
    // The level of a steady sine is its peak.
    const levelGain = 1 + (Math.SQRT2 - 1) * Math.min(1, 4 * <f64>smoothing);
    if (count == 0) {
      this.averagedSamples = memory;
      this.levelGain = levelGain;
    }
    this.averagingSlope = count > 0 ? (memory - this.averagedSamples) / <f64>count : 0;
    this.gainSlope = count > 0 ? (levelGain - this.levelGain) / <f64>count : 0;
  }

  /** Replaces the samples by the differences. The drive grows by `slope` per sample. */
  process(samples: usize, count: i32, drive: f32, slope: f32): void {
    if (this.averagedSamples > 0 || this.averagingSlope != 0) this.shapeLevel(samples, count, drive, slope);
    else this.shapeWaves(samples, count, drive, slope);
  }

  private shapeWaves(samples: usize, count: i32, drive: f32, slope: f32): void {
    let last = this.last;
    let driven = this.lastDriven;
    let change = this.lastChange;
    let integral = this.integralTo(driven);
    for (const end = pointerTo(samples, count); samples < end; samples += 4) {
      drive += slope;
      const sample = load<f32>(samples);
      const next = sample * drive;
      const nextIntegral = this.integralTo(next);
      const step = next - driven;
      const output = abs(step) > minStep ? <f32>((nextIntegral - integral) / <f64>step) : this.at(next);
      const nextChange = output - 0.5 * (sample + last);
      store<f32>(samples, 0.5 * (change + nextChange));
      last = sample;
      driven = next;
      integral = nextIntegral;
      change = nextChange;
    }
    this.last = last;
    this.lastDriven = driven;
    this.lastChange = change;
    this.power = <f64>driven * <f64>driven;
  }

  /** Does the same with the gain of the curve at the averaged level. */
  private shapeLevel(samples: usize, count: i32, drive: f32, slope: f32): void {
    let power = this.power;
    let change = this.lastChange;
    let averagedSamples = this.averagedSamples;
    let gain = this.levelGain;
    for (const end = pointerTo(samples, count); samples < end; samples += 4) {
      drive += slope;
      const sample = load<f32>(samples);
      const driven = sample * drive;
      averagedSamples += this.averagingSlope;
      gain += this.gainSlope;
      power += (<f64>driven * <f64>driven - power) / (1 + averagedSamples);
      // Transients are shaped at once, since the average reacts too late for them.
      const level = max(abs(driven), <f32>(gain * Math.sqrt(power)));
      const curve = driven < 0 ? this.lower : this.upper;
      const nextChange = level > 1e-9 ? (driven * curve.at(level)) / level - sample : 0;
      store<f32>(samples, 0.5 * (change + nextChange));
      change = nextChange;
      this.last = sample;
      this.lastDriven = driven;
    }
    this.lastChange = change;
    this.averagedSamples = averagedSamples;
    this.levelGain = gain;
    this.power = power < 1e-30 ? 0 : power;
  }

  /** Returns the output of the curves. Both take magnitudes: the sign bit of -0 would count as a high level. */
  private at(driven: f32): f32 {
    const size = abs(driven);
    return driven < 0 ? -this.lower.at(size) : this.upper.at(size);
  }

  private integralTo(driven: f32): f64 {
    const size = abs(driven);
    return driven < 0 ? this.lower.integralTo(size) : this.upper.integralTo(size);
  }
}
