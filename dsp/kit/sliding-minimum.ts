import { copyFloats, pointerTo, setFloat } from './floats';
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

  /** Goes on from where another one is, which looks back as far at most. */
  continueFrom(other: SlidingMinimum): void {
    this.length = other.length;
    this.index = other.index;
    this.since = other.since;
    copyFloats(this.behind, other.behind, other.length + 1);
  }

  apply(values: usize, count: i32): void {
    const length = this.length;
    let index = this.index;
    let since = this.since;
    while (count > 0) {
      const part = min(count, length - index);
      let behind = pointerTo(this.behind, index);
      for (const end = pointerTo(values, part); values < end; values += 4, behind += 4) {
        const value = load<f32>(values);
        since = smaller(value, since);
        store<f32>(values, smaller(since, load<f32>(behind, 4)));
        store<f32>(behind, value);
      }
      index += part;
      count -= part;
      if (index < length) break;
      this.endWindow();
      index = 0;
      since = Infinity;
    }
    this.index = index;
    this.since = since;
  }

  /** Turns the values of a window into the smallest from each on. */
  private endWindow(): void {
    let least: f32 = Infinity;
    for (let at = pointerTo(this.behind, this.length - 1); at >= this.behind; at -= 4) {
      least = smaller(load<f32>(at), least);
      store<f32>(at, least);
    }
  }
}

/** As `min`, which takes much longer for the sake of what is not a number. */
function smaller(a: f32, b: f32): f32 {
  return a < b ? a : b;
}
