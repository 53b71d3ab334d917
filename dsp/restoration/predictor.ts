import { dotDoubles, doubleAt, pointerToDouble, setDouble } from '../kit/doubles';
import { floatAt, pointerTo } from '../kit/floats';
import { allocateDoubles } from '../kit/memory';

/** The most segments to learn from, such as the two sides of a gap. */
const mostSegments = 16;

/** Pairs of errors above this multiple of their mean power are outliers, as clicks cause them. */
const outlier: f64 = 8;
/** The limit for outliers is lowered only while more than this share of all pairs is below it. */
const leastInliers: f64 = 0.7;

/**
 * The default regularization, as a share of the signal's power. Without any, a predictor that has learned a pure tone
 * amplifies the remains of a click.
 */
const defaultRegularization: f64 = 1e-6;

/** Stands for errors that are unknown, and limits those that overflow. */
const largestError: f64 = 1e30;

const one = f64x2.splat(1);

/**
 * A linear predictor, forward and backward. Its coefficients are estimated by Burg's method, which keeps its
 * extrapolation stable. Clicks in the signal can be left out as outliers.
 */
export class Predictor {
  /** The order: the number of samples that a prediction depends on. */
  taps: i32 = 0;
  /** The coefficients of the prediction error filter, 64-bit floats: 1, then that of the nearest sample, and so on. */
  factors: usize;
  /** The mean power of the prediction error. */
  errorPower: f64 = 0;

  private previous: usize;
  /** The forward and backward prediction errors, segment by segment. */
  private forward: usize;
  private backward: usize;
  private starts: StaticArray<i32> = new StaticArray<i32>(mostSegments);
  private lengths: StaticArray<i32> = new StaticArray<i32>(mostSegments);
  private segments: i32 = 0;
  private count: i32 = 0;
  private skipsClicks: bool = true;
  /** Pairs of errors with more power than this are outliers. */
  private limit: f64 = 0;
  /** Sums over all pairs of a forward and a backward error but for the outliers: their number, products and powers. */
  private pairs: f64 = 0;
  private products: f64 = 0;
  private powers: f64 = 0;

  constructor(longest: i32, mostTaps: i32) {
    this.factors = allocateDoubles(mostTaps + 2);
    this.previous = allocateDoubles(mostTaps + 2);
    this.forward = allocateDoubles(longest + 2);
    this.backward = allocateDoubles(longest + 2);
  }

  /** Removes all segments. */
  restart(): void {
    this.segments = 0;
    this.count = 0;
  }

  get canTake(): bool {
    return this.segments < mostSegments;
  }

  /** Adds a segment to learn from. */
  take(samples: usize, count: i32): void {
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
    skipsClicks: bool = true,
    regularization: f64 = defaultRegularization,
    noise: f64 = 0,
  ): void {
    this.skipsClicks = skipsClicks;
    store<f64>(this.factors, 1);
    this.taps = 0;
    this.limit = Infinity;
    if (skipsClicks) {
      for (let i = 0; i < 5; i++) this.sumInliers();
    } else {
      this.products = 0;
      this.powers = 2 * dotDoubles(this.forward, this.forward, this.count);
      this.reflectAll(0);
    }
    const floor = this.meanPower * regularization;
    const hiss = this.meanPower * noise;
    taps = min(taps, this.count / 3);
    while (this.taps < taps && this.meanPower > 1e-24) {
      // The assumed noise passes through the error filter, too.
      const power = floor + hiss * dotDoubles(this.factors, this.factors, this.taps + 1);
      const product = hiss * this.noiseCorrelation();
      const reflection = -(2 * this.products + this.pairs * product) / (this.powers + this.pairs * power);
      this.addTap(reflection);
      if (skipsClicks) {
        this.reflect(reflection);
        this.sumInliers();
      } else {
        this.reflectAll(reflection);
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
    const none = f64x2.splat(largestError);
    let before = largestError;
    if (start > 0 && start <= length - this.taps) {
      before = f64x2.extract_lane(this.errorsOf(pointerTo(samples, start - 1), 4), 0);
    }
    for (let i = start; i < end; i += 2, out += 8, steps += 8) {
      const at = pointerTo(samples, i);
      let forward = i + 1 >= this.taps ? this.errorsOf(at, -4) : none;
      if (i < this.taps) forward = f64x2.replace_lane(forward, 0, largestError);
      let backward = i < length - this.taps ? this.errorsOf(at, 4) : none;
      if (i + 1 >= length - this.taps) backward = f64x2.replace_lane(backward, 1, largestError);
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
    for (let factor = this.factors, end = pointerToDouble(factor, this.taps); factor <= end; factor += 8) {
      const pair = f64x2.promote_low_f32x4(v128.load64_zero(at));
      errors = f64x2.add(errors, f64x2.mul(v128.load64_splat(factor), pair));
      at += step;
    }
    return f64x2.pmin(f64x2.abs(errors), f64x2.splat(largestError));
  }

  /** Sums over the pairs of errors without the outliers, and lowers the limit for these. */
  private sumInliers(): void {
    const limits = f64x2.splat(this.limit);
    let pairs = f64x2.splat(0);
    let products = f64x2.splat(0);
    let powers = f64x2.splat(0);
    for (let i = 0; i < this.segments; i++) {
      let ahead = pointerToDouble(this.forward, this.starts[i] + this.taps + 1);
      let behind = pointerToDouble(this.backward, this.starts[i]);
      const end = pointerToDouble(this.forward, this.starts[i] + this.lengths[i]);
      for (; ahead + 16 <= end; ahead += 16, behind += 16) {
        const error = v128.load(ahead);
        const other = v128.load(behind);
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
    if (this.skipsClicks && this.pairs > leastInliers * this.count) this.limit = outlier * this.meanPower;
  }

  /** The correlation of the forward and backward errors that white noise of power 1 leaves. */
  private noiseCorrelation(): f64 {
    let sum: f64 = 0;
    for (let i = 1; i <= this.taps; i++) {
      sum += doubleAt(this.factors, i) * doubleAt(this.factors, this.taps + 1 - i);
    }
    return sum;
  }

  /** Raises the order by one (Levinson's recursion). */
  private addTap(reflection: f64): void {
    const taps = ++this.taps;
    memory.copy(this.previous, this.factors, pointerToDouble(0, taps));
    setDouble(this.previous, taps, 0);
    for (let i = 1; i <= taps; i++) {
      const mirrored = doubleAt(this.previous, taps - i);
      setDouble(this.factors, i, doubleAt(this.previous, i) + reflection * mirrored);
    }
  }

  /** Updates the errors for the latest tap. */
  private reflect(reflection: f64): void {
    const factor = f64x2.splat(reflection);
    for (let i = 0; i < this.segments; i++) {
      let ahead = pointerToDouble(this.forward, this.starts[i] + this.taps);
      let behind = pointerToDouble(this.backward, this.starts[i]);
      const end = pointerToDouble(this.forward, this.starts[i] + this.lengths[i]);
      for (; ahead + 16 <= end; ahead += 16, behind += 16) {
        const error = v128.load(ahead);
        const other = v128.load(behind);
        v128.store(ahead, f64x2.add(error, f64x2.mul(factor, other)));
        v128.store(behind, f64x2.add(other, f64x2.mul(factor, error)));
      }
      if (ahead < end) {
        const error = load<f64>(ahead);
        const other = load<f64>(behind);
        store<f64>(ahead, error + reflection * other);
        store<f64>(behind, other + reflection * error);
      }
    }
  }

  /**
   * Does the same and sums over all pairs, in half the time. Without outliers, the powers follow from the previous
   * sums, except for the first and the last error of each segment.
   */
  private reflectAll(reflection: f64): void {
    const factor = f64x2.splat(reflection);
    let sums = f64x2.splat(0);
    let products: f64 = 0;
    let powers = this.powers * (1 + reflection * reflection) + 4 * reflection * this.products;
    this.pairs = 0;
    for (let i = 0; i < this.segments; i++) {
      const count = this.lengths[i] - this.taps;
      if (count <= 0) continue;
      const first = pointerToDouble(this.forward, this.starts[i] + this.taps);
      const end = pointerToDouble(first, count);
      let ahead = first;
      let behind = pointerToDouble(this.backward, this.starts[i]);
      let last = f64x2.splat(0);
      for (; ahead + 16 <= end; ahead += 16, behind += 16) {
        const error = v128.load(ahead);
        const other = v128.load(behind);
        const next = f64x2.add(error, f64x2.mul(factor, other));
        const nextOther = f64x2.add(other, f64x2.mul(factor, error));
        v128.store(ahead, next);
        v128.store(behind, nextOther);
        sums = f64x2.add(sums, f64x2.mul(next, v128.shuffle<f64>(last, nextOther, 1, 2)));
        last = nextOther;
      }
      let lastOther = f64x2.extract_lane(last, 1);
      if (ahead < end) {
        const error = load<f64>(ahead);
        const other = load<f64>(behind);
        const next = error + reflection * other;
        products += next * lastOther;
        lastOther = other + reflection * error;
        store<f64>(ahead, next);
        store<f64>(behind, lastOther);
      }
      const firstError = load<f64>(first);
      powers -= firstError * firstError + lastOther * lastOther;
      this.pairs += <f64>(count - 1);
    }
    this.products = products + f64x2.extract_lane(sums, 0) + f64x2.extract_lane(sums, 1);
    this.powers = Math.max(0, powers);
  }
}
