import { copyFloats, floatAt, setFloat } from '../kit/floats';
import {
  allocate,
  allocateFloats,
  closeInstance,
  defaultReserve,
  freeInstance,
  openInstance,
} from '../kit/memory';
import { BlockInterpolator } from './block-interpolator';

const linearPrediction: i32 = 1;

/** The highest restored peak, as a multiple of the clipping level. Lower: heavily clipped sound stays too low. */
const maxPeakRatio: f32 = 3;

/**
 * Restores runs of at least `minRun` samples that were clipped at `level`, in place. Returns their number. `method` is
 * 0 for cubic curves that are fitted to a quick linear prediction, and 1 for a thorough linear prediction.
 */
export function rs_declip(samples: usize, length: i32, level: f32, minRun: i32, method: i32): i32 {
  if (length <= 0 || !(level > 0)) return 0;
  openInstance();
  const declipper = new Declipper(samples, length, level);
  const found = declipper.find(max(1, minRun));
  if (found > 0) {
    declipper.drawCurves();
    if (method == linearPrediction) {
      declipper.predict(thorough);
    } else {
      declipper.predict(quick);
      declipper.fitCurves();
    }
  }
  freeInstance(closeInstance(declipper));
  return found;
}

const clipped: u8 = 1;

/** Samples that are interpolated together. */
const block = 4096;
/** The order of the predictor in each round. */
const thorough: StaticArray<i32> = [192, 384];
const quick: StaticArray<i32> = [128];
/** The highest ratio of a predicted peak to the cubic curve. Lower: peaks stay too low. */
const maxPredictionRatio: f32 = 1.5;

class Declipper {
  private original: usize;
  /** A byte for each sample: whether it is clipped. */
  private states: usize;

  constructor(
    private samples: usize,
    private length: i32,
    private level: f32,
  ) {
    this.original = allocateFloats(length);
    copyFloats(this.original, samples, length);
    this.states = allocate(length);
  }

  /** Marks the clipped runs, and returns their number. */
  find(minRun: i32): i32 {
    let found = 0;
    for (let start = 0; start < this.length; start++) {
      const end = this.endOfRun(start);
      if (end == start) continue;
      if (end - start >= minRun) {
        memory.fill(this.states + start, clipped, end - start);
        found++;
      }
      start = end - 1;
    }
    return found;
  }

  private endOfRun(start: i32): i32 {
    const isAbove = floatAt(this.original, start) > 0;
    let end = start;
    while (end < this.length) {
      const sample = floatAt(this.original, end);
      if (!((isAbove ? sample : -sample) >= this.level)) break;
      end++;
    }
    return end;
  }

  private isClipped(position: i32): bool {
    return load<u8>(this.states + position) == clipped;
  }

  /**
   * Replaces each run by a cubic curve that continues the slopes at its ends. It may overshoot: predictors learn more
   * from that than from flat peaks.
   */
  drawCurves(): void {
    for (let start = 0; start < this.length; start++) {
      if (!this.isClipped(start)) continue;
      const end = this.endOfPeak(start);
      const side = this.sideOf(start);
      const rise = this.slopeTowards(start, -1, end - start, side);
      const fall = this.slopeTowards(end - 1, 1, end - start, side);
      this.draw(start, end, rise, fall);
      start = end - 1;
    }
  }

  private sideOf(position: i32): f32 {
    return floatAt(this.original, position) > 0 ? 1 : -1;
  }

  /** The end of a clipped run of one sign. */
  private endOfPeak(start: i32): i32 {
    const side = this.sideOf(start);
    let end = start + 1;
    while (end < this.length && this.isClipped(end) && floatAt(this.original, end) * side > 0) end++;
    return end;
  }

  /** The height of a sample beside a run. Positive: on the side of the peak. */
  private heightAt(position: i32, side: f32): f32 {
    return position >= 0 && position < this.length ? floatAt(this.original, position) * side : this.level;
  }

  /**
   * Writes the cubic Hermite curve with the given slopes, both of which are positive where the peak rises into the
   * run.
   */
  private draw(start: i32, end: i32, rise: f32, fall: f32): void {
    const side = this.sideOf(start);
    const left = this.heightAt(start - 1, side);
    const right = this.heightAt(end, side);
    const span = <f32>(end - start + 1);
    for (let i = start; i < end; i++) {
      const t = <f32>(i - start + 1) / span;
      const u: f32 = 1 - t;
      const top: f32 =
        left * u * u * (1 + 2 * t) + right * t * t * (1 + 2 * u) + u * t * span * (rise * u + fall * t);
      this.setPeak(i, top * side, maxPeakRatio * this.level);
    }
  }

  /**
   * The slope into a run at the edge on the side of `step`, per sample. Long runs are the peaks of slow waves: there,
   * it is measured over a longer distance.
   */
  private slopeTowards(edge: i32, step: i32, length: i32, side: f32): f32 {
    for (let distance = max(1, length / 4); distance > 0; distance >>= 1) {
      const near = edge + step;
      const middle = near + step * distance;
      const far = middle + step * distance;
      if (
        far < 0 ||
        far >= this.length ||
        this.isClipped(near) ||
        this.isClipped(middle) ||
        this.isClipped(far)
      )
        continue;
      const nearest: f32 = 3 * floatAt(this.original, near);
      const others: f32 = floatAt(this.original, far) - 4 * floatAt(this.original, middle);
      return ((nearest + others) * side) / (<f32>distance * 2);
    }
    return 0;
  }

  /** Sets a clipped sample. It can only have been higher than it is, but at most `limit`. */
  private setPeak(position: i32, value: f32, limit: f32): void {
    const sample = floatAt(this.original, position);
    const size = sample > 0 ? value : -value;
    const limited = min(limit, max(abs(sample), size));
    setFloat(this.samples, position, sample > 0 ? limited : -limited);
  }

  /** Replaces the prediction of each run by the cubic curve that fits it best. */
  fitCurves(): void {
    for (let start = 0; start < this.length; start++) {
      if (!this.isClipped(start)) continue;
      const end = this.endOfPeak(start);
      const side = this.sideOf(start);
      const left = this.heightAt(start - 1, side);
      const right = this.heightAt(end, side);
      const span = <f32>(end - start + 1);
      // Least squares for both slopes. The offsets keep a single sample solvable.
      let riseSquares: f32 = 1e-6;
      let fallSquares: f32 = 1e-6;
      let products: f32 = 0;
      let riseSum: f32 = 0;
      let fallSum: f32 = 0;
      for (let i = start; i < end; i++) {
        const t = <f32>(i - start + 1) / span;
        const u: f32 = 1 - t;
        const byRise = u * u * t * span;
        const byFall = u * t * t * span;
        const flat = left * u * u * (1 + 2 * t) + right * t * t * (1 + 2 * u);
        const height = floatAt(this.samples, i) * side - flat;
        riseSquares += byRise * byRise;
        fallSquares += byFall * byFall;
        products += byRise * byFall;
        riseSum += byRise * height;
        fallSum += byFall * height;
      }
      const whole = riseSquares * fallSquares - products * products;
      const rise = (riseSum * fallSquares - fallSum * products) / whole;
      const fall = (fallSum * riseSquares - riseSum * products) / whole;
      this.draw(start, end, rise, fall);
      start = end - 1;
    }
  }

  /** Interpolates the clipped samples by linear prediction. Each round learns from the result of the last one. */
  predict(taps: StaticArray<i32>): void {
    const interpolator = new BlockInterpolator(this.samples, this.length, block);
    const curve = allocateFloats(this.length);
    copyFloats(curve, this.samples, this.length);
    for (let start = 0; start < this.length; start += block) {
      const end = min(this.length, start + block);
      interpolator.selectBlock(start, end);
      for (let position = interpolator.from; position < interpolator.to; position++) {
        if (this.isClipped(position)) interpolator.markLost(position);
      }
      if (interpolator.lostCount == 0) continue;
      // In the quick method, the curves smooth over errors that outliers cause.
      const skipsOutliers = taps.length > 1 && interpolator.shouldSkipOutliers();
      for (let round = 0; round < taps.length; round++) {
        if (!interpolator.solve(taps[round], skipsOutliers)) break;
        for (let i = 0; i < interpolator.lostCount; i++) {
          const position = interpolator.positionOf(i);
          if (position < start || position >= end) continue;
          // With little of a wave left, a prediction can overshoot.
          const limit = min(maxPeakRatio * this.level, maxPredictionRatio * abs(floatAt(curve, position)));
          this.setPeak(position, interpolator.value(i), limit);
        }
      }
    }
  }
}
