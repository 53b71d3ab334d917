import { floatAt, setFloat } from './floats';
import { allocateFloats } from './memory';

/** Replaces each value by the smallest of the last ones, itself included. Costs the same for any length. */
export class SlidingMinimum {
  /** The smallest value from each place to the end of the last full window. */
  private behind: usize;
  private length: i32 = 1;
  private index: i32 = 0;
  /** The smallest value since that window ended. */
  private since: f32 = Infinity;

  constructor(longest: i32) {
    this.behind = allocateFloats(longest + 1);
  }

  /** Looks back over `length` values from here on, as if all so far had been `value`. */
  restart(length: i32, value: f32): void {
    this.length = length;
    this.index = 0;
    this.since = Infinity;
    for (let i = 0; i < length; i++) setFloat(this.behind, i, value);
    setFloat(this.behind, length, Infinity);
  }

  apply(values: usize, count: i32): void {
    const behind = this.behind;
    const length = this.length;
    let index = this.index;
    let since = this.since;
    for (let i = 0; i < count; i++) {
      const value = floatAt(values, i);
      since = min(since, value);
      setFloat(values, i, min(since, floatAt(behind, index + 1)));
      setFloat(behind, index, value);
      index++;
      if (index < length) continue;
      while (--index > 0)
        setFloat(behind, index - 1, min(floatAt(behind, index - 1), floatAt(behind, index)));
      since = Infinity;
    }
    this.index = index;
    this.since = since;
  }
}
