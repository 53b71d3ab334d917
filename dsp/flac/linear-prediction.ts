import { allocate } from '../kit/memory';
import { Autocorrelation } from './autocorrelation';
import { Coding, maxTaps } from './coding';

const maxPrecision = 15;
const maxShift = 15;

/**
 * Fits linear predictors to a block. Samples are 64-bit floats here. These represent the sums of products exactly, so a
 * decoder with integers predicts the same.
 */
export class LinearPrediction {
  private frames: i32 = 0;
  /** The block, with zeros before it. */
  private samples: usize;
  private correlation: Autocorrelation;
  /** The optimal predictors of order 1, 2, 3 and so on, with the coefficient of the latest sample first. */
  private predictors: StaticArray<StaticArray<f64>>;

  constructor(
    blockSize: i32,
    private taps: i32,
    divisions: i32,
  ) {
    this.samples = allocate(8 * (maxTaps + blockSize + 4)) + 8 * maxTaps;
    this.correlation = new Autocorrelation(blockSize, taps, divisions);
    this.predictors = new StaticArray<StaticArray<f64>>(taps);
    for (let i = 0; i < taps; i++) this.predictors[i] = new StaticArray<f64>(i + 1);
  }

  /** Loads a block that is longer than the predictors. */
  load(samples: usize, frames: i32): void {
    this.frames = frames;
    for (let frame = 0; frame < frames; frame += 2) {
      const pair = f64x2.convert_low_i32x4_s(v128.load64_zero(samples + 4 * frame));
      v128.store(this.samples + 8 * frame, pair);
    }
  }

  /**
   * Sets the predictor of `coding` to the best one for one of `parts` equal parts of the block. False: the part is
   * silent.
   */
  fit(coding: Coding, part: i32, parts: i32, depth: i32): bool {
    const length = this.correlation.measure(this.samples, this.frames, part, parts);
    const taps = this.solveLevinsonDurbin(length, depth);
    if (taps > 0) quantize(this.predictors[taps - 1], min(depth, maxPrecision), coding);
    return taps > 0;
  }

  /** Computes the residual, one value a frame. The first `taps` values are undefined. */
  writeErrors(coding: Coding): void {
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
    const end = this.samples + 8 * this.frames;
    let errors = coding.residual.errors;
    for (let at = this.samples; at < end; at += 32, errors += 16) {
      let early = f64x2.add(
        weighTaps(at, factor0, factor1, factor2, factor3),
        weighTaps(at - 32, factor4, factor5, factor6, factor7),
      );
      let late = f64x2.add(
        weighTaps(at + 16, factor0, factor1, factor2, factor3),
        weighTaps(at - 16, factor4, factor5, factor6, factor7),
      );
      if (long) {
        early = f64x2.add(early, weighTaps(at - 64, factor8, factor9, factor10, factor11));
        late = f64x2.add(late, weighTaps(at - 48, factor8, factor9, factor10, factor11));
      }
      early = f64x2.sub(v128.load(at), f64x2.floor(early));
      late = f64x2.sub(v128.load(at, 16), f64x2.floor(late));
      v128.store64_lane(errors, i32x4.trunc_sat_f64x2_s_zero(early), 0);
      v128.store64_lane(errors, i32x4.trunc_sat_f64x2_s_zero(late), 0, 8);
    }
  }

  /**
   * Computes the predictors of all orders by the Levinson-Durbin recursion. Returns the order with the smallest
   * estimated block.
   */
  private solveLevinsonDurbin(length: i32, depth: i32): i32 {
    const correlation = this.correlation.sums;
    let error = correlation[0];
    let fewest = Infinity;
    let best = 0;
    for (let last = 0; last < this.taps && error > 0; last++) {
      const predictor = this.predictors[last];
      const shorter = this.predictors[max(0, last - 1)];
      let reflection = correlation[last + 1];
      for (let tap = 0; tap < last; tap++) reflection -= shorter[tap] * correlation[last - tap];
      reflection /= error;
      for (let tap = 0; tap < last; tap++)
        predictor[tap] = shorter[tap] - reflection * shorter[last - 1 - tap];
      predictor[last] = reflection;
      error *= 1 - reflection * reflection;
      // Rounding to integers adds a twelfth to the power of the residual.
      const power = Math.max(0, error / length) + 1.0 / 12;
      const bits = 0.5 * this.frames * Math.log2(power) + (last + 1) * (depth + maxPrecision);
      if (bits < fewest) {
        fewest = bits;
        best = last + 1;
      }
    }
    return best;
  }
}

/** Quantizes a predictor. The rounding error of each coefficient is carried over to the next one. */
function quantize(predictor: StaticArray<f64>, precision: i32, coding: Coding): void {
  let largest: f64 = 0;
  for (let tap = 0; tap < predictor.length; tap++) largest = Math.max(largest, Math.abs(predictor[tap]));
  const shift = precision - 2 - <i32>Math.floor(Math.log2(largest));
  coding.taps = predictor.length;
  coding.precision = precision;
  coding.shift = max(0, min(maxShift, shift));
  const scale = <f64>(1 << coding.shift);
  const limit = <f64>((1 << (precision - 1)) - 1);
  let roundingError: f64 = 0;
  for (let tap = 0; tap < predictor.length; tap++) {
    roundingError += predictor[tap] * scale;
    const rounded = Math.max(-limit, Math.min(limit, Math.round(roundingError)));
    roundingError -= rounded;
    coding.coefficients[tap] = <i32>rounded;
  }
}

/** Multiplies the four samples before each of two positions by four coefficients, and adds them up. */
function weighTaps(at: usize, factor0: v128, factor1: v128, factor2: v128, factor3: v128): v128 {
  return f64x2.add(
    f64x2.add(f64x2.mul(factor0, v128.load(at - 8)), f64x2.mul(factor1, v128.load(at - 16))),
    f64x2.add(f64x2.mul(factor2, v128.load(at - 24)), f64x2.mul(factor3, v128.load(at - 32))),
  );
}
