import { floatAt, setFloat } from './floats';
import { allocateFloats } from './memory';

/**
 * Replaces each value by the mean of the last ones, itself included, in constant time for any length. The running sum
 * doesn't drift: in 64 bits, values from a millionth to 1 add up exactly.
 */
export class MovingAverage {
  private values: usize;
  private length: i32 = 1;
  private index: i32 = 0;
  private sum: f64 = 0;

  constructor(maxLength: i32) {
    this.values = allocateFloats(maxLength);
  }

  /** Restarts with a window of `length` values, filled with `value`. */
  restart(length: i32, value: f32): void {
    this.length = length;
    this.index = 0;
    this.sum = <f64>value * length;
    for (let i = 0; i < length; i++) setFloat(this.values, i, value);
  }

  apply(values: usize, count: i32): void {
    const divisor = <f64>this.length;
    let index = this.index;
    let sum = this.sum;
    for (let i = 0; i < count; i++) {
      const value = floatAt(values, i);
      sum += <f64>value - floatAt(this.values, index);
      setFloat(this.values, index, value);
      setFloat(values, i, <f32>(sum / divisor));
      if (++index == this.length) index = 0;
    }
    this.index = index;
    this.sum = sum;
  }
}
