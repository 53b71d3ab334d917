import { pointerTo } from '../kit/floats';
import { TransferCurve } from './transfer-curve';

/** Steps smaller than this are too small to divide by. */
const smallestStep: f32 = 1e-6;

/** With full smoothing, the level is a mean over so many seconds. */
const longestMean: f32 = 0.05;

/**
 * Works out what two curves, one for each half-wave, add to the samples of a channel. The output is the mean
 * of the curve on the way from one sample to the next, which keeps wrong tones low: antiderivative
 * antialiasing, after Parker, Zavalishin and Le Bivic. It comes one sample late.
 */
export class Bender {
  /** How many of the samples before one count for its level; 0 while every sample is bent for itself. */
  private memory: f64 = 0;
  private levelGain: f64 = 1;
  /** What both grow by with every sample. */
  private memorySlope: f64 = 0;
  private gainSlope: f64 = 0;
  private power: f64 = 0;
  /** The last sample as it came and driven, and what was added to it. */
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
   * From 0, where the curves bend every wave, to 1, where they set the level as a slow compressor does and
   * waves keep their shape. It gets there in `count` samples, or at once when that is 0.
   */
  smooth(share: f32, count: i32): void {
    const frames = <f64>(share * share * longestMean * this.rate);
    const memory = frames > 0 ? 1 / (1 - Math.exp(-1 / frames)) - 1 : 0;
    // A steady sine is to count by its peak.
    const levelGain = 1 + (Math.SQRT2 - 1) * Math.min(1, 4 * <f64>share);
    if (count == 0) {
      this.memory = memory;
      this.levelGain = levelGain;
    }
    this.memorySlope = count > 0 ? (memory - this.memory) / <f64>count : 0;
    this.gainSlope = count > 0 ? (levelGain - this.levelGain) / <f64>count : 0;
  }

  /** Puts the changes in the place of the samples, which are driven by a factor that grows by `slope`. */
  process(samples: usize, count: i32, drive: f32, slope: f32): void {
    if (this.memory > 0 || this.memorySlope != 0) this.level(samples, count, drive, slope);
    else this.bend(samples, count, drive, slope);
  }

  private bend(samples: usize, count: i32, drive: f32, slope: f32): void {
    let last = this.last;
    let driven = this.lastDriven;
    let change = this.lastChange;
    let area = this.areaTo(driven);
    for (const end = pointerTo(samples, count); samples < end; samples += 4) {
      drive += slope;
      const sample = load<f32>(samples);
      const next = sample * drive;
      const nextArea = this.areaTo(next);
      const step = next - driven;
      const output = abs(step) > smallestStep ? <f32>((nextArea - area) / <f64>step) : this.at(next);
      const nextChange = output - 0.5 * (sample + last);
      store<f32>(samples, 0.5 * (change + nextChange));
      last = sample;
      driven = next;
      area = nextArea;
      change = nextChange;
    }
    this.last = last;
    this.lastDriven = driven;
    this.lastChange = change;
    this.power = <f64>driven * <f64>driven;
  }

  /** Does the same with the gain that the curve has at the level of the last while. */
  private level(samples: usize, count: i32, drive: f32, slope: f32): void {
    let power = this.power;
    let change = this.lastChange;
    let memory = this.memory;
    let gain = this.levelGain;
    for (const end = pointerTo(samples, count); samples < end; samples += 4) {
      drive += slope;
      const sample = load<f32>(samples);
      const driven = sample * drive;
      memory += this.memorySlope;
      gain += this.gainSlope;
      power += (<f64>driven * <f64>driven - power) / (1 + memory);
      // An attack is bent at once: the mean comes too late for it.
      const level = max(abs(driven), <f32>(gain * Math.sqrt(power)));
      const curve = driven < 0 ? this.lower : this.upper;
      const nextChange = level > 1e-9 ? (driven * curve.at(level)) / level - sample : 0;
      store<f32>(samples, 0.5 * (change + nextChange));
      change = nextChange;
      this.last = sample;
      this.lastDriven = driven;
    }
    this.lastChange = change;
    this.memory = memory;
    this.levelGain = gain;
    this.power = power < 1e-30 ? 0 : power;
  }

  /** Zero has a sign too, which the curves would take for a high level. */
  private at(driven: f32): f32 {
    const size = abs(driven);
    return driven < 0 ? -this.lower.at(size) : this.upper.at(size);
  }

  private areaTo(driven: f32): f64 {
    const size = abs(driven);
    return driven < 0 ? this.lower.areaTo(size) : this.upper.areaTo(size);
  }
}
