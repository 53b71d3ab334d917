import { allocate } from '../kit/memory';
import { BitWriter } from './bit-writer';

/** More bits than any block takes. */
export const tooManyBits: i32 = i32.MAX_VALUE;

/** A parameter above this one needs the wider of the two code methods. */
const widestShortParameter: i32 = 14;

/**
 * What a predictor leaves of a block, in Rice codes. The block is cut into equal parts, a power of two of them,
 * each with a parameter of its own. The parts of all sizes form a tree in which `2^order + i` is part i of
 * 2^order: 1 is the whole block, and 2n and 2n + 1 are the halves of n.
 */
export class Residual {
  /** One number a frame. Those of the first frames, which the predictor starts from, are not coded. */
  readonly numbers: usize;
  private sums: StaticArray<u64>;
  private parameters: StaticArray<i32>;
  private order: i32 = 0;
  private frames: i32 = 0;
  private skipped: i32 = 0;

  constructor(
    blockSize: i32,
    private highestOrder: i32,
  ) {
    this.numbers = allocate(4 * (blockSize + 4));
    this.sums = new StaticArray<u64>(2 << highestOrder);
    this.parameters = new StaticArray<i32>(2 << highestOrder);
  }

  /** Finds the parts and parameters that take the fewest bits, and answers how many. */
  fit(frames: i32, skipped: i32): i32 {
    this.frames = frames;
    this.skipped = skipped;
    let order = this.highestOrder;
    while (order > 0 && (frames & ((1 << order) - 1) || frames >> order <= skipped)) order--;
    if (!this.sumUp(order)) return tooManyBits;
    let fewest = tooManyBits;
    for (; order >= 0; order--) {
      const bits = this.chooseParameters(order);
      if (bits < fewest) {
        fewest = bits;
        this.order = order;
      }
    }
    return fewest;
  }

  write(out: BitWriter): void {
    const parts = 1 << this.order;
    let widest: i32 = 0;
    for (let part = 0; part < parts; part++) widest = max(widest, this.parameters[parts + part]);
    const method = widest > widestShortParameter ? 1 : 0;
    out.write(method, 2);
    out.write(this.order, 4);
    for (let part = 0; part < parts; part++) {
      const parameter = this.parameters[parts + part];
      const start = this.startOf(part, this.order);
      out.write(parameter, 4 + method);
      out.writeRice(this.numbers + 4 * start, this.startOf(part + 1, this.order) - start, parameter);
    }
  }

  /**
   * Adds up the sizes of the numbers in every part. Answers false where a sum is beyond 31 bits: such a part is
   * better stored as it is, and its numbers may have been clipped to 32 bits.
   */
  private sumUp(order: i32): bool {
    const parts = 1 << order;
    for (let part = 0; part < parts; part++) {
      const from = this.numbers + 4 * this.startOf(part, order);
      const sum = sumOfSizes(from, this.numbers + 4 * this.startOf(part + 1, order));
      if (sum >= <u64>i32.MAX_VALUE) return false;
      this.sums[parts + part] = sum;
    }
    for (let node = parts - 1; node > 0; node--) {
      this.sums[node] = this.sums[2 * node] + this.sums[2 * node + 1];
    }
    return true;
  }

  /** Answers the bits that 2^order parts take, each with its best parameter. */
  private chooseParameters(order: i32): i32 {
    const parts = 1 << order;
    let bits: u64 = 6;
    for (let part = 0; part < parts; part++) {
      const sum = this.sums[parts + part];
      const count = <u64>(this.startOf(part + 1, order) - this.startOf(part, order));
      // The smallest parameter with count * 2^parameter above the sum.
      let parameter = <u64>max(<i64>clz(count) - <i64>clz(sum), 0);
      if (sum >= count << parameter) parameter++;
      this.parameters[parts + part] = <i32>parameter;
      bits += 4 + count * parameter + (count >> 1) + ((sum << 1) >> parameter);
    }
    return <i32>bits;
  }

  /** The first frame coded in a part of 2^order. */
  private startOf(part: i32, order: i32): i32 {
    return part == 0 ? this.skipped : part * (this.frames >> order);
  }
}

function sumOfSizes(from: usize, to: usize): u64 {
  let sums = i64x2.splat(0);
  for (; from + 16 <= to; from += 16) {
    const sizes = i32x4.abs(v128.load(from));
    const pairs = i64x2.add(i64x2.extend_low_i32x4_u(sizes), i64x2.extend_high_i32x4_u(sizes));
    sums = i64x2.add(sums, pairs);
  }
  let sum = i64x2.extract_lane(sums, 0) + i64x2.extract_lane(sums, 1);
  for (; from < to; from += 4) sum += abs(<i64>load<i32>(from));
  return sum;
}
