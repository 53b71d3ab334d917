import { floatAt } from './floats';
import { allocate } from './memory';

/** The mean around any value of a row, at the same cost however many values it takes in. */
export class RunningSums {
  /** Sums up to each value, in 64 bits: rows mix values of very different sizes. */
  private sums: usize;
  private count: i32 = 0;

  constructor(longest: i32) {
    this.sums = allocate((longest + 1) << 3);
  }

  take(values: usize, count: i32): void {
    this.count = count;
    let sum: f64 = 0;
    for (let i = 0; i < count; i++) {
      sum += floatAt(values, i);
      store<f64>(this.sums + ((<usize>(i + 1)) << 3), sum);
    }
  }

  /** The mean of the values up to `reach` places around `index`, as far as there are any. */
  mean(index: i32, reach: i32): f32 {
    const first = max(0, index - reach);
    const end = min(this.count, index + reach + 1);
    const sum = load<f64>(this.sums + ((<usize>end) << 3)) - load<f64>(this.sums + ((<usize>first) << 3));
    return <f32>(sum / (end - first));
  }
}
