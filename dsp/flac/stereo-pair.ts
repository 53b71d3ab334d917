import { allocate } from '../kit/memory';
import { BitWriter } from './bit-writer';
import { StereoSearch } from './effort';
import { Predictors, Subframe } from './subframe';

/** The channel assignments of a frame header. */
const leftAndRight = 1;
export const leftAndSide = 8;
export const sideAndRight = 9;
export const middleAndSide = 10;

/** A stereo pair, encoded as left and right, with the side signal in place of either, or as middle and side. */
export class StereoPair {
  private left: Subframe;
  private right: Subframe;
  private middle: Subframe;
  private side: Subframe;
  private middleSamples: usize;
  private sideSamples: usize;
  /** The two subframes that are written. */
  private first: Subframe;
  private second: Subframe;
  private search: StereoSearch;

  constructor(predictors: Predictors) {
    const blockSize = predictors.effort.blockSize;
    this.search = predictors.effort.stereo;
    this.left = this.first = new Subframe(predictors);
    this.right = this.second = new Subframe(predictors);
    this.middle = new Subframe(predictors);
    this.side = new Subframe(predictors);
    this.middleSamples = allocate(4 * (blockSize + 4));
    this.sideSamples = allocate(4 * (blockSize + 4));
  }

  /** Finds the smallest encoding of a block. Returns its channel assignment. */
  fit(left: usize, right: usize, frames: i32, depth: i32): i32 {
    this.derive(left, right, frames);
    this.left.load(left, frames, depth);
    this.right.load(right, frames, depth);
    this.middle.load(this.middleSamples, frames, depth);
    this.side.load(this.sideSamples, frames, depth + 1);
    const leftBits = this.weigh(this.left);
    const rightBits = this.weigh(this.right);
    const middleBits = this.weigh(this.middle);
    const sideBits = this.weigh(this.side);
    const fewest = min(min(leftBits, rightBits) + sideBits, min(leftBits + rightBits, middleBits + sideBits));
    let layout = leftAndRight;
    if (fewest == middleBits + sideBits) layout = middleAndSide;
    else if (fewest == leftBits + sideBits) layout = leftAndSide;
    else if (fewest == rightBits + sideBits) layout = sideAndRight;
    this.first = layout == middleAndSide ? this.middle : layout == sideAndRight ? this.side : this.left;
    this.second = layout == leftAndRight || layout == sideAndRight ? this.right : this.side;
    if (this.search == StereoSearch.Estimated) {
      this.first.fit();
      this.second.fit();
    }
    return layout;
  }

  write(out: BitWriter): void {
    this.first.write(out);
    this.second.write(out);
  }

  private weigh(subframe: Subframe): f64 {
    return this.search == StereoSearch.Full ? subframe.fit() : subframe.estimate();
  }

  private derive(left: usize, right: usize, frames: i32): void {
    for (let at: usize = 0; at < 4 * <usize>frames; at += 16) {
      const one = v128.load(left + at);
      const other = v128.load(right + at);
      v128.store(this.middleSamples + at, i32x4.shr_s(i32x4.add(one, other), 1));
      v128.store(this.sideSamples + at, i32x4.sub(one, other));
    }
  }
}
