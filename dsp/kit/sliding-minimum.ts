import { copyFloats, pointerTo, setFloat } from './floats';
import { allocateFloats } from './memory';

const infinite = f32x4.splat(Infinity);

/**
 * Replaces each value by the minimum of the last ones, itself included, in constant time for any length (van Herk's
 * algorithm).
 */
export class SlidingMinimum {
  /** The suffix minima of the last full window. */
  private behind: usize;
  private length: i32 = 1;
  private index: i32 = 0;
  /** The minimum since that window. */
  private since: f32 = Infinity;

  constructor(longest: i32) {
    this.behind = allocateFloats(longest + 1);
  }

  /** Restarts with a window of `length` values, filled with `value`. */
  restart(length: i32, value: f32): void {
    this.length = length;
    this.index = 0;
    this.since = Infinity;
    for (let i = 0; i < length; i++) setFloat(this.behind, i, value);
    setFloat(this.behind, length, Infinity);
  }

  /** Copies the state of another one whose window is not longer. */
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
      const end = pointerTo(values, part);
      let least = f32x4.splat(since);
      for (; values + 16 <= end; values += 16, behind += 16) {
        const four = v128.load(values);
        least = f32x4.pmin(splatLast(least), leastSoFar(four));
        v128.store(values, f32x4.pmin(least, v128.load(behind, 4)));
        v128.store(behind, four);
      }
      since = f32x4.extract_lane(least, 3);
      for (; values < end; values += 4, behind += 4) {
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

  /** Replaces the values of a full window by their suffix minima. */
  private endWindow(): void {
    let at = pointerTo(this.behind, this.length);
    let four = infinite;
    for (; at - 16 >= this.behind; at -= 16) {
      four = f32x4.pmin(splatFirst(four), leastFromHere(v128.load(at - 16)));
      v128.store(at - 16, four);
    }
    let least = f32x4.extract_lane(four, 0);
    for (; at > this.behind; at -= 4) {
      least = smaller(load<f32>(at - 4), least);
      store<f32>(at - 4, least);
    }
  }
}

/** The prefix minima of four values. */
function leastSoFar(four: v128): v128 {
  const pairs = f32x4.pmin(four, v128.shuffle<f32>(infinite, four, 3, 4, 5, 6));
  return f32x4.pmin(pairs, v128.shuffle<f32>(infinite, pairs, 2, 3, 4, 5));
}

/** The suffix minima of four values. */
function leastFromHere(four: v128): v128 {
  const pairs = f32x4.pmin(four, v128.shuffle<f32>(four, infinite, 1, 2, 3, 4));
  return f32x4.pmin(pairs, v128.shuffle<f32>(pairs, infinite, 2, 3, 4, 5));
}

function splatFirst(four: v128): v128 {
  return v128.shuffle<f32>(four, four, 0, 0, 0, 0);
}

function splatLast(four: v128): v128 {
  return v128.shuffle<f32>(four, four, 3, 3, 3, 3);
}

/** Like `min`, but much faster, as it doesn't handle NaN. */
function smaller(a: f32, b: f32): f32 {
  return a < b ? a : b;
}
