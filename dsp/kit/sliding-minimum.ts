import { copyFloats, pointerTo, setFloat } from './floats';
import { allocateFloats } from './memory';

const infinite = f32x4.splat(Infinity);

/**
 * Replaces each value by the minimum of the last ones, itself included, in constant time for any length (van Herk's
 * algorithm).
 */
export class SlidingMinimum {
  /** The suffix minima of the last full window. */
  private suffixMinima: usize;
  private length: i32 = 1;
  private index: i32 = 0;
  /** The minimum since that window. */
  private prefixMinimum: f32 = Infinity;

  constructor(maxLength: i32) {
    this.suffixMinima = allocateFloats(maxLength + 1);
  }

  /** Restarts with a window of `length` values, filled with `value`. */
  restart(length: i32, value: f32): void {
    this.length = length;
    this.index = 0;
    this.prefixMinimum = Infinity;
    for (let i = 0; i < length; i++) setFloat(this.suffixMinima, i, value);
    setFloat(this.suffixMinima, length, Infinity);
  }

  /** Copies the state of another one whose window is not longer. */
  copyState(other: SlidingMinimum): void {
    this.length = other.length;
    this.index = other.index;
    this.prefixMinimum = other.prefixMinimum;
    copyFloats(this.suffixMinima, other.suffixMinima, other.length + 1);
  }

  apply(values: usize, count: i32): void {
    const length = this.length;
    let index = this.index;
    let prefixMinimum = this.prefixMinimum;
    while (count > 0) {
      const part = min(count, length - index);
      let suffixPointer = pointerTo(this.suffixMinima, index);
      const end = pointerTo(values, part);
      let lowest = f32x4.splat(prefixMinimum);
      for (; values + 16 <= end; values += 16, suffixPointer += 16) {
        const four = v128.load(values);
        lowest = f32x4.pmin(splatLast(lowest), prefixMinima(four));
        v128.store(values, f32x4.pmin(lowest, v128.load(suffixPointer, 4)));
        v128.store(suffixPointer, four);
      }
      prefixMinimum = f32x4.extract_lane(lowest, 3);
      for (; values < end; values += 4, suffixPointer += 4) {
        const value = load<f32>(values);
        prefixMinimum = fastMin(value, prefixMinimum);
        store<f32>(values, fastMin(prefixMinimum, load<f32>(suffixPointer, 4)));
        store<f32>(suffixPointer, value);
      }
      index += part;
      count -= part;
      if (index < length) break;
      this.endWindow();
      index = 0;
      prefixMinimum = Infinity;
    }
    this.index = index;
    this.prefixMinimum = prefixMinimum;
  }

  /** Replaces the values of a full window by their suffix minima. */
  private endWindow(): void {
    let at = pointerTo(this.suffixMinima, this.length);
    let four = infinite;
    for (; at - 16 >= this.suffixMinima; at -= 16) {
      four = f32x4.pmin(splatFirst(four), suffixMinimaOf(v128.load(at - 16)));
      v128.store(at - 16, four);
    }
    let lowest = f32x4.extract_lane(four, 0);
    for (; at > this.suffixMinima; at -= 4) {
      lowest = fastMin(load<f32>(at - 4), lowest);
      store<f32>(at - 4, lowest);
    }
  }
}

/** The prefix minima of four values. */
function prefixMinima(four: v128): v128 {
  const pairs = f32x4.pmin(four, v128.shuffle<f32>(infinite, four, 3, 4, 5, 6));
  return f32x4.pmin(pairs, v128.shuffle<f32>(infinite, pairs, 2, 3, 4, 5));
}

/** The suffix minima of four values. */
function suffixMinimaOf(four: v128): v128 {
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
function fastMin(a: f32, b: f32): f32 {
  return a < b ? a : b;
}
