import { doubleAt, pointerToDouble, setDouble } from './doubles';
import { floatAt, pointerTo, setFloat } from './floats';
import { allocateDoubles } from './memory';

/** Means over any range of a row in constant time, by prefix sums. */
export class PrefixSums {
  /** The prefix sums, in 64 bits, since a row can mix very large and very small values. */
  private sums: usize;
  private count: i32 = 0;

  constructor(maxCount: i32) {
    this.sums = allocateDoubles(maxCount + 1);
  }

  load(values: usize, count: i32): void {
    this.count = count;
    let sum: f64 = 0;
    for (let i = 0; i < count; i++) {
      sum += floatAt(values, i);
      setDouble(this.sums, i + 1, sum);
    }
  }

  /** The mean of the values up to `radius` places around `index`, as far as there are any. */
  mean(index: i32, radius: i32): f32 {
    const first = max(0, index - radius);
    const end = min(this.count, index + radius + 1);
    const sum = doubleAt(this.sums, end) - doubleAt(this.sums, first);
    return <f32>(sum / (end - first));
  }

  /** Writes the mean around every value. */
  writeMeans(out: usize, radius: i32): void {
    const last = this.count - radius;
    let i = 0;
    for (; i < min(radius, this.count); i++) setFloat(out, i, this.mean(i, radius));
    const scale = f64x2.splat(1 / <f64>(2 * radius + 1));
    const width = pointerToDouble(0, 2 * radius + 1);
    let first = pointerToDouble(this.sums, i - radius);
    for (; i + 4 <= last; i += 4, first += 32) {
      const low = f64x2.sub(v128.load(first + width), v128.load(first));
      const high = f64x2.sub(v128.load(first + width, 16), v128.load(first, 16));
      const lowMeans = f32x4.demote_f64x2_zero(f64x2.mul(low, scale));
      const highMeans = f32x4.demote_f64x2_zero(f64x2.mul(high, scale));
      v128.store(pointerTo(out, i), v128.shuffle<f64>(lowMeans, highMeans, 0, 2));
    }
    for (; i < this.count; i++) setFloat(out, i, this.mean(i, radius));
  }
}
