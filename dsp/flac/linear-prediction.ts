import { allocate } from '../kit/memory';
import { Coding, mostTaps } from './coding';

/** The correlation is worked out for so many lags in one pass, and for up to three times as many. */
const lagsAtOnce = 5;
const mostLags = 3 * lagsAtOnce;

const widestPrecision = 15;
const longestShift = 15;

/** The part of a window that fades in and out. */
const fadedPart = 0.5;

/**
 * Fits linear predictors to a block. Everything is summed in 64-bit floats: they hold each sum of samples times
 * coefficients exactly, so a decoder that counts in whole numbers predicts the same.
 */
export class LinearPrediction {
  private frames: i32 = 0;
  /** The block, with zeros before it. */
  private samples: usize;
  /** A part of the block under its window, with zeros after it. */
  private windowed: usize;
  /** The window of a whole block, that of its halves, and so on. */
  private windows: usize;
  private correlation: usize = allocate(8 * mostLags);
  /** Row k holds the best k + 1 taps, that of the latest sample first. */
  private predictors: usize = allocate(8 * mostTaps * mostTaps);

  constructor(
    private blockSize: i32,
    private taps: i32,
    private divisions: i32,
  ) {
    this.samples = allocate(8 * (mostTaps + blockSize + 4)) + 8 * mostTaps;
    this.windowed = allocate(8 * (blockSize + mostLags + 4));
    this.windows = allocate(8 * blockSize * divisions);
  }

  /** Takes in a block that is longer than the predictors. */
  load(samples: usize, frames: i32): void {
    for (let frame = 0; frame < frames; frame += 2) {
      const pair = f64x2.convert_low_i32x4_s(v128.load64_zero(samples + (frame << 2)));
      v128.store(this.samples + (frame << 3), pair);
    }
    if (frames != this.frames) this.shapeWindows(frames);
  }

  /**
   * Gives `coding` the predictor that suits one of `parts` equal parts of the block. Answers false where there is
   * nothing to predict from.
   */
  fit(coding: Coding, part: i32, parts: i32, depth: i32): bool {
    const length = this.frames / parts;
    this.applyWindow(part * length, length, this.windows + 8 * this.blockSize * (parts - 1));
    this.correlate(length);
    coding.taps = this.solve(length, depth);
    if (coding.taps == 0) return false;
    this.quantize(coding, min(depth, widestPrecision));
    return true;
  }

  /** Writes what the predictor leaves, one number a frame; the first `taps` numbers mean nothing. */
  predict(coding: Coding): void {
    const factor0 = f64x2.splat(coding.factor(0));
    const factor1 = f64x2.splat(coding.factor(1));
    const factor2 = f64x2.splat(coding.factor(2));
    const factor3 = f64x2.splat(coding.factor(3));
    const factor4 = f64x2.splat(coding.factor(4));
    const factor5 = f64x2.splat(coding.factor(5));
    const factor6 = f64x2.splat(coding.factor(6));
    const factor7 = f64x2.splat(coding.factor(7));
    const factor8 = f64x2.splat(coding.factor(8));
    const factor9 = f64x2.splat(coding.factor(9));
    const factor10 = f64x2.splat(coding.factor(10));
    const factor11 = f64x2.splat(coding.factor(11));
    const long = coding.taps > 8;
    const end = this.samples + (this.frames << 3);
    let numbers = coding.residual.numbers;
    for (let at = this.samples; at < end; at += 32, numbers += 16) {
      let early = f64x2.add(
        weigh(at, factor0, factor1, factor2, factor3),
        weigh(at - 32, factor4, factor5, factor6, factor7),
      );
      let late = f64x2.add(
        weigh(at + 16, factor0, factor1, factor2, factor3),
        weigh(at - 16, factor4, factor5, factor6, factor7),
      );
      if (long) {
        early = f64x2.add(early, weigh(at - 64, factor8, factor9, factor10, factor11));
        late = f64x2.add(late, weigh(at - 48, factor8, factor9, factor10, factor11));
      }
      early = f64x2.sub(v128.load(at), f64x2.floor(early));
      late = f64x2.sub(v128.load(at, 16), f64x2.floor(late));
      v128.store64_lane(numbers, i32x4.trunc_sat_f64x2_s_zero(early), 0);
      v128.store64_lane(numbers, i32x4.trunc_sat_f64x2_s_zero(late), 0, 8);
    }
  }

  /** Windows that are flat in the middle and fade over half their length. */
  private shapeWindows(frames: i32): void {
    this.frames = frames;
    for (let parts = 1; parts <= this.divisions; parts++) {
      const window = this.windows + 8 * this.blockSize * (parts - 1);
      const length = frames / parts;
      const fade = <f64>length * (fadedPart / 2);
      for (let frame = 0; frame < length; frame++) {
        const edge = <f64>min(frame, length - 1 - frame) + 0.5;
        const weight = edge < fade ? 0.5 - 0.5 * Math.cos((Math.PI * edge) / fade) : 1;
        store<f64>(window + (frame << 3), weight);
      }
    }
  }

  private applyWindow(start: i32, length: i32, window: usize): void {
    const samples = this.samples + (start << 3);
    for (let at = 0; at < length << 3; at += 16) {
      v128.store(this.windowed + at, f64x2.mul(v128.load(samples + at), v128.load(window + at)));
    }
    memory.fill(this.windowed + (length << 3), 0, 8 * (mostLags + 4));
  }

  /** Sums the products of the windowed samples with those 0, 1, 2 ... frames later. */
  private correlate(length: i32): void {
    const end = this.windowed + (length << 3);
    for (let lag = 0; lag <= this.taps; lag += lagsAtOnce) {
      let sums0 = f64x2.splat(0);
      let sums1 = sums0;
      let sums2 = sums0;
      let sums3 = sums0;
      let sums4 = sums0;
      for (let at = this.windowed; at < end; at += 32) {
        const early = v128.load(at);
        const late = v128.load(at, 16);
        const later = at + (lag << 3);
        sums0 = f64x2.add(sums0, multiply(early, late, later));
        sums1 = f64x2.add(sums1, multiply(early, late, later + 8));
        sums2 = f64x2.add(sums2, multiply(early, late, later + 16));
        sums3 = f64x2.add(sums3, multiply(early, late, later + 24));
        sums4 = f64x2.add(sums4, multiply(early, late, later + 32));
      }
      const to = this.correlation + (lag << 3);
      store<f64>(to, total(sums0));
      store<f64>(to, total(sums1), 8);
      store<f64>(to, total(sums2), 16);
      store<f64>(to, total(sums3), 24);
      store<f64>(to, total(sums4), 32);
    }
  }

  /** Finds the best predictor of each length, and answers the length that promises the smallest block. */
  private solve(length: i32, depth: i32): i32 {
    let error = load<f64>(this.correlation);
    if (!(error > 0)) return 0;
    let fewest = Infinity;
    let best = 0;
    for (let last = 0; last < this.taps && error > 0; last++) {
      const row = this.predictors + 8 * mostTaps * last;
      const shorter = row - 8 * mostTaps;
      let reflection = load<f64>(this.correlation + ((last + 1) << 3));
      for (let tap = 0; tap < last; tap++) {
        reflection -= load<f64>(shorter + (tap << 3)) * load<f64>(this.correlation + ((last - tap) << 3));
      }
      reflection /= error;
      for (let tap = 0; tap < last; tap++) {
        const mirrored = load<f64>(shorter + ((last - 1 - tap) << 3));
        store<f64>(row + (tap << 3), load<f64>(shorter + (tap << 3)) - reflection * mirrored);
      }
      store<f64>(row + (last << 3), reflection);
      error *= 1 - reflection * reflection;
      // What is left is rounded to whole numbers, which adds a twelfth to its power.
      const power = max(error, 0) / length + 1 / 12;
      const bits = 0.5 * this.frames * Math.log2(power) + (last + 1) * (depth + widestPrecision);
      if (bits < fewest) {
        fewest = bits;
        best = last + 1;
      }
    }
    return best;
  }

  /** Rounds the taps to whole numbers, each making up for the error of those before it. */
  private quantize(coding: Coding, precision: i32): void {
    const row = this.predictors + 8 * mostTaps * (coding.taps - 1);
    let largest: f64 = 0;
    for (let tap = 0; tap < coding.taps; tap++) largest = max(largest, Math.abs(load<f64>(row + (tap << 3))));
    const shift = precision - 2 - <i32>Math.floor(Math.log2(largest));
    coding.precision = precision;
    coding.shift = max(0, min(longestShift, shift));
    const scale = <f64>(1 << coding.shift);
    const limit = <f64>((1 << (precision - 1)) - 1);
    let missing: f64 = 0;
    for (let tap = 0; tap < coding.taps; tap++) {
      missing += load<f64>(row + (tap << 3)) * scale;
      const rounded = max(-limit, min(limit, Math.round(missing)));
      missing -= rounded;
      store<i32>(coding.coefficients + (tap << 2), <i32>rounded);
    }
  }
}

/** The last four pairs of samples before `at`, each times its factor. */
function weigh(at: usize, factor0: v128, factor1: v128, factor2: v128, factor3: v128): v128 {
  return f64x2.add(
    f64x2.add(f64x2.mul(factor0, v128.load(at - 8)), f64x2.mul(factor1, v128.load(at - 16))),
    f64x2.add(f64x2.mul(factor2, v128.load(at - 24)), f64x2.mul(factor3, v128.load(at - 32))),
  );
}

function multiply(early: v128, late: v128, at: usize): v128 {
  return f64x2.add(f64x2.mul(early, v128.load(at)), f64x2.mul(late, v128.load(at, 16)));
}

function total(sums: v128): f64 {
  return f64x2.extract_lane(sums, 0) + f64x2.extract_lane(sums, 1);
}
