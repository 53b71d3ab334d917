import { dotDoubles, doubleAt, pointerToDouble, setDouble } from '../kit/doubles';
import { floatAt, pointerTo } from '../kit/floats';
import { allocateDoubles } from '../kit/memory';

/** The maximum number of segments to learn from, such as the two sides of a gap. */
const maxSegments = 16;

/** Pairs of errors above this multiple of their mean power are outliers, as clicks cause them. */
const outlierRatio: f64 = 8;
/** The limit for outliers is lowered only while more than this share of all pairs is below it. */
const minInlierShare: f64 = 0.7;

/**
 * The default regularization, as a share of the signal's power. Without any, a predictor that has learned a pure tone
 * amplifies the remains of a click.
 */
const defaultRegularization: f64 = 1e-6;

/** Stands for errors that are unknown, and limits those that overflow. */
const maxError: f64 = 1e30;

const one = f64x2.splat(1);

/**
 * A linear predictor, forward and backward. Its coefficients are estimated by Burg's method, which keeps its
 * extrapolation stable. Clicks in the signal can be left out as outliers.
 */
export class Predictor {
  /** The order: the number of samples that a prediction depends on. */
  taps: i32 = 0;
  /** The coefficients of the prediction error filter, 64-bit floats: 1, then that of the nearest sample, and so on. */
  coefficients: usize;
  /** The mean power of the prediction error. */
  errorPower: f64 = 0;

  private previous: usize;
  /** The forward and backward prediction errors, segment by segment. */
  private forward: usize;
  private backward: usize;
  private starts: StaticArray<i32> = new StaticArray<i32>(maxSegments);
  private lengths: StaticArray<i32> = new StaticArray<i32>(maxSegments);
  private segments: i32 = 0;
  private count: i32 = 0;
  private skipsOutliers: bool = true;
  /** Pairs of errors with more power than this are outliers. */
  private outlierLimit: f64 = 0;
  /** Sums over all pairs of a forward and a backward error but for the outliers: their number, products and powers. */
  private pairs: f64 = 0;
  private products: f64 = 0;
  private powers: f64 = 0;

  constructor(maxCount: i32, maxTaps: i32) {
    this.coefficients = allocateDoubles(maxTaps + 2);
    this.previous = allocateDoubles(maxTaps + 2);
    this.forward = allocateDoubles(maxCount + 2);
    this.backward = allocateDoubles(maxCount + 2);
  }

  /** Removes all segments. */
  restart(): void {
    this.segments = 0;
    this.count = 0;
  }

  get canAddSegment(): bool {
    return this.segments < maxSegments;
  }

  /** Adds a segment to learn from. */
  addSegment(samples: usize, count: i32): void {
    if (count <= 0) return;
    this.starts[this.segments] = this.count;
    this.lengths[this.segments++] = count;
    for (let i = 0; i < count; i++) {
      const sample = <f64>floatAt(samples, i);
      setDouble(this.forward, this.count + i, sample);
      setDouble(this.backward, this.count + i, sample);
    }
    this.count += count;
  }

  /**
   * Estimates the coefficients from the segments. The order is limited to a third of their samples. Two shares of the
   * signal's power make the estimate robust: `regularization` is added to the power of the errors, and `noise` is the
   * power of white noise that is assumed in the signal.
   */
  learn(
    taps: i32,
    skipsOutliers: bool = true,
    regularization: f64 = defaultRegularization,
    noise: f64 = 0,
  ): void {
    this.skipsOutliers = skipsOutliers;
    store<f64>(this.coefficients, 1);
    this.taps = 0;
    this.outlierLimit = Infinity;
    if (skipsOutliers) {
      for (let i = 0; i < 5; i++) this.sumInliers();
    } else {
      this.products = 0;
      this.powers = 2 * dotDoubles(this.forward, this.forward, this.count);
      this.updateAllErrors(0);
    }
    const floor = this.meanPower * regularization;
    const noisePower = this.meanPower * noise;
    taps = min(taps, this.count / 3);
    while (this.taps < taps && this.meanPower > 1e-24) {
      // The assumed noise passes through the error filter, too.
      const power = floor + noisePower * dotDoubles(this.coefficients, this.coefficients, this.taps + 1);
      const product = noisePower * this.noiseCorrelation();
      const reflection = -(2 * this.products + this.pairs * product) / (this.powers + this.pairs * power);
      this.addTap(reflection);
      if (skipsOutliers) {
        this.updateErrors(reflection);
        this.sumInliers();
      } else {
        this.updateAllErrors(reflection);
      }
    }
    this.errorPower = this.meanPower / 2;
  }

  private get meanPower(): f64 {
    return this.pairs > 0 ? this.powers / this.pairs : 0;
  }

  /**
   * Writes the absolute prediction errors of the samples from `start` to `end`, out of `length`: the smaller of the
   * forward and the backward one, since a click spoils only one of them for the samples beside it. `steps` gets the
   * same for the step from the previous sample: the smaller of its backward error and this one's forward error.
   */
  writeErrors(samples: usize, length: i32, start: i32, end: i32, out: usize, steps: usize): void {
    const none = f64x2.splat(maxError);
    let before = maxError;
    if (start > 0 && start <= length - this.taps) {
      before = f64x2.extract_lane(this.errorsOf(pointerTo(samples, start - 1), 4), 0);
    }
    for (let i = start; i < end; i += 2, out += 8, steps += 8) {
      const at = pointerTo(samples, i);
      let forward = i + 1 >= this.taps ? this.errorsOf(at, -4) : none;
      if (i < this.taps) forward = f64x2.replace_lane(forward, 0, maxError);
      let backward = i < length - this.taps ? this.errorsOf(at, 4) : none;
      if (i + 1 >= length - this.taps) backward = f64x2.replace_lane(backward, 1, maxError);
      const last = f64x2.replace_lane(v128.shuffle<f64>(backward, backward, 0, 0), 0, before);
      before = f64x2.extract_lane(backward, 1);
      const errors = f32x4.demote_f64x2_zero(f64x2.pmin(forward, backward));
      const jumps = f32x4.demote_f64x2_zero(f64x2.pmin(forward, last));
      store<f32>(out, f32x4.extract_lane(errors, 0));
      store<f32>(steps, f32x4.extract_lane(jumps, 0));
      if (i + 1 == end) break;
      store<f32>(out, f32x4.extract_lane(errors, 1), 4);
      store<f32>(steps, f32x4.extract_lane(jumps, 1), 4);
    }
  }

  /** The absolute errors of a sample and the next one: forward with a `step` of -4 bytes, backward with 4. */
  private errorsOf(at: usize, step: isize): v128 {
    let errors = f64x2.splat(0);
    for (
      let coefficient = this.coefficients, end = pointerToDouble(coefficient, this.taps);
      coefficient <= end;
      coefficient += 8
    ) {
      const pair = f64x2.promote_low_f32x4(v128.load64_zero(at));
      errors = f64x2.add(errors, f64x2.mul(v128.load64_splat(coefficient), pair));
      at += step;
    }
    return f64x2.pmin(f64x2.abs(errors), f64x2.splat(maxError));
  }

  /** Sums over the pairs of errors without the outliers, and lowers the limit for these. */
  private sumInliers(): void {
    const limits = f64x2.splat(this.outlierLimit);
    let pairs = f64x2.splat(0);
    let products = f64x2.splat(0);
    let powers = f64x2.splat(0);
    for (let i = 0; i < this.segments; i++) {
      let forward = pointerToDouble(this.forward, this.starts[i] + this.taps + 1);
      let backward = pointerToDouble(this.backward, this.starts[i]);
      const end = pointerToDouble(this.forward, this.starts[i] + this.lengths[i]);
      for (; forward + 16 <= end; forward += 16, backward += 16) {
        const error = v128.load(forward);
        const other = v128.load(backward);
        const power = f64x2.add(f64x2.mul(error, error), f64x2.mul(other, other));
        const counts = f64x2.le(power, limits);
        pairs = f64x2.add(pairs, v128.and(one, counts));
        products = f64x2.add(products, v128.and(f64x2.mul(error, other), counts));
        powers = f64x2.add(powers, v128.and(power, counts));
      }
    }
    this.pairs = f64x2.extract_lane(pairs, 0) + f64x2.extract_lane(pairs, 1);
    this.products = f64x2.extract_lane(products, 0) + f64x2.extract_lane(products, 1);
    this.powers = f64x2.extract_lane(powers, 0) + f64x2.extract_lane(powers, 1);
    // Many outliers are no clicks but a louder passage.
    if (this.skipsOutliers && this.pairs > minInlierShare * this.count)
      this.outlierLimit = outlierRatio * this.meanPower;
  }

  /** The correlation of the forward and backward errors that white noise of power 1 leaves. */
  private noiseCorrelation(): f64 {
    let sum: f64 = 0;
    for (let i = 1; i <= this.taps; i++) {
      sum += doubleAt(this.coefficients, i) * doubleAt(this.coefficients, this.taps + 1 - i);
    }
    return sum;
  }

  /** Raises the order by one (Levinson's recursion). */
  private addTap(reflection: f64): void {
    const taps = ++this.taps;
    memory.copy(this.previous, this.coefficients, pointerToDouble(0, taps));
    setDouble(this.previous, taps, 0);
    for (let i = 1; i <= taps; i++) {
      const mirrored = doubleAt(this.previous, taps - i);
      setDouble(this.coefficients, i, doubleAt(this.previous, i) + reflection * mirrored);
    }
  }

  /** Updates the errors for the latest tap. */
  private updateErrors(reflection: f64): void {
    const coefficient = f64x2.splat(reflection);
    for (let i = 0; i < this.segments; i++) {
      let forward = pointerToDouble(this.forward, this.starts[i] + this.taps);
      let backward = pointerToDouble(this.backward, this.starts[i]);
      const end = pointerToDouble(this.forward, this.starts[i] + this.lengths[i]);
      for (; forward + 16 <= end; forward += 16, backward += 16) {
        const error = v128.load(forward);
        const other = v128.load(backward);
        v128.store(forward, f64x2.add(error, f64x2.mul(coefficient, other)));
        v128.store(backward, f64x2.add(other, f64x2.mul(coefficient, error)));
      }
      if (forward < end) {
        const error = load<f64>(forward);
        const other = load<f64>(backward);
        store<f64>(forward, error + reflection * other);
        store<f64>(backward, other + reflection * error);
      }
    }
  }

  /**
   * Does the same and sums over all pairs, in half the time. Without outliers, the powers follow from the previous
   * sums, except for the first and the last error of each segment.
   */
  private updateAllErrors(reflection: f64): void {
    const coefficient = f64x2.splat(reflection);
    let sums = f64x2.splat(0);
    let products: f64 = 0;
    let powers = this.powers * (1 + reflection * reflection) + 4 * reflection * this.products;
    this.pairs = 0;
    for (let i = 0; i < this.segments; i++) {
      const count = this.lengths[i] - this.taps;
      if (count <= 0) continue;
      const first = pointerToDouble(this.forward, this.starts[i] + this.taps);
      const end = pointerToDouble(first, count);
      let forward = first;
      let backward = pointerToDouble(this.backward, this.starts[i]);
      let last = f64x2.splat(0);
      for (; forward + 16 <= end; forward += 16, backward += 16) {
        const error = v128.load(forward);
        const other = v128.load(backward);
        const next = f64x2.add(error, f64x2.mul(coefficient, other));
        const nextOther = f64x2.add(other, f64x2.mul(coefficient, error));
        v128.store(forward, next);
        v128.store(backward, nextOther);
        sums = f64x2.add(sums, f64x2.mul(next, v128.shuffle<f64>(last, nextOther, 1, 2)));
        last = nextOther;
      }
      let lastOther = f64x2.extract_lane(last, 1);
      if (forward < end) {
        const error = load<f64>(forward);
        const other = load<f64>(backward);
        const next = error + reflection * other;
        products += next * lastOther;
        lastOther = other + reflection * error;
        store<f64>(forward, next);
        store<f64>(backward, lastOther);
      }
      const firstError = load<f64>(first);
      powers -= firstError * firstError + lastOther * lastOther;
      this.pairs += <f64>(count - 1);
    }
    this.products = products + f64x2.extract_lane(sums, 0) + f64x2.extract_lane(sums, 1);
    this.powers = Math.max(0, powers);
  }
}
