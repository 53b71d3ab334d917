import { addFloats, copyFloats, pointerTo } from '../kit/floats';
import { History } from '../kit/history';
import { allocateFloats } from '../kit/memory';
import { Oversampler, oversampledPiece, oversampling } from '../kit/oversampler';
import { TransferCurve } from './transfer-curve';

/** Steps smaller than this are too small to divide by. */
const smallestStep: f32 = 1e-6;

/** With full smoothing, the level is a mean over so many seconds. */
const longestMean: f32 = 0.05;

/**
 * Distorts one channel by a curve for each half-wave. The output is the mean of the curve on the way from one sample to
 * the next, which keeps wrong tones low: antiderivative antialiasing, after Parker, Zavalishin and Le Bivic.
 */
export class Shaper {
  private oversampler: Oversampler;
  private delay: History;
  private change: usize = allocateFloats(oversampledPiece + 4);
  private drive: f32 = 1;
  private slope: f32 = 0;
  /** How much of each new power counts for the level; 1 while every sample is shaped for itself. */
  private levelShare: f64 = 1;
  private levelGain: f64 = 1;
  private power: f64 = 0;
  /** The last fine sample as it came and driven, and what was added to it. */
  private last: f32 = 0;
  private lastDriven: f32 = 0;
  private lastChange: f32 = 0;

  /** Lags by `latency` frames, which must be odd. */
  constructor(
    private latency: i32,
    private rate: f32,
    private positive: TransferCurve,
    private negative: TransferCurve,
  ) {
    this.oversampler = new Oversampler(latency, 1);
    this.delay = new History(latency, oversampledPiece);
  }

  clear(): void {
    this.oversampler.clear();
    this.delay.clear();
    this.power = 0;
    this.last = 0;
    this.lastDriven = 0;
    this.lastChange = 0;
  }

  /** Multiplies what comes in by `drive`, from `frames` frames on. */
  slideTo(drive: f32, frames: i32): void {
    if (frames == 0) this.drive = drive;
    this.slope = frames > 0 ? (drive - this.drive) / <f32>(frames * oversampling) : 0;
  }

  /**
   * From 0, where the curve bends every wave, to 1, where it sets the level as a slow compressor does and the waves keep
   * their shape.
   */
  set smoothing(share: f32) {
    const frames = <f64>(share * share * longestMean * this.rate * <f32>oversampling);
    this.levelShare = frames > 0 ? 1 - Math.exp(-1 / frames) : 1;
    // A steady sine is to count by its peak.
    this.levelGain = 1 + (Math.SQRT2 - 1) * <f64>share;
  }

  /** Changes up to 128 samples in place. */
  process(samples: usize, count: i32): void {
    const latest = this.delay.advance(count);
    copyFloats(latest, samples, count);
    const fine = this.oversampler.raise(samples, count);
    if (this.levelShare < 1) this.level(fine, oversampling * count);
    else this.bend(fine, oversampling * count);
    this.oversampler.lower(this.change, count);
    copyFloats(samples, latest - pointerTo(0, this.latency), count);
    addFloats(samples, this.change, count);
  }

  /** Writes what the curve adds to each sample, half a fine sample late, as the mean of two: a whole one in all. */
  private bend(fine: usize, count: i32): void {
    const slope = this.slope;
    let drive = this.drive;
    let last = this.last;
    let driven = this.lastDriven;
    let change = this.lastChange;
    let area = this.areaTo(driven);
    for (const end = pointerTo(fine, count); fine < end; fine += 4) {
      drive += slope;
      const sample = load<f32>(fine);
      const next = sample * drive;
      const nextArea = this.areaTo(next);
      const step = next - driven;
      const output = abs(step) > smallestStep ? <f32>((nextArea - area) / <f64>step) : this.at(next);
      const nextChange = output - 0.5 * (sample + last);
      store<f32>(fine, 0.5 * (change + nextChange));
      last = sample;
      driven = next;
      area = nextArea;
      change = nextChange;
    }
    this.drive = drive;
    this.last = last;
    this.lastDriven = driven;
    this.lastChange = change;
    this.power = <f64>driven * <f64>driven;
  }

  /** Does the same with the gain that the curve has at the level of the last while. */
  private level(fine: usize, count: i32): void {
    const slope = this.slope;
    let drive = this.drive;
    let power = this.power;
    for (const end = pointerTo(fine, count); fine < end; fine += 4) {
      drive += slope;
      const sample = load<f32>(fine);
      const driven = sample * drive;
      power += this.levelShare * (<f64>driven * <f64>driven - power);
      const level = <f32>(this.levelGain * Math.sqrt(power));
      const curve = driven < 0 ? this.negative : this.positive;
      const change = level > 1e-9 ? (driven * curve.at(level)) / level - sample : 0;
      store<f32>(fine, 0.5 * (this.lastChange + change));
      this.lastChange = change;
      this.last = sample;
      this.lastDriven = driven;
    }
    this.drive = drive;
    this.power = power < 1e-30 ? 0 : power;
  }

  private at(driven: f32): f32 {
    return driven < 0 ? -this.negative.at(-driven) : this.positive.at(driven);
  }

  private areaTo(driven: f32): f64 {
    return driven < 0 ? this.negative.areaTo(-driven) : this.positive.areaTo(driven);
  }
}
