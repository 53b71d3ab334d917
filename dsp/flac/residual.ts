import { allocate } from '../kit/memory';
import { BitWriter } from './bit-writer';

/** Larger than the size of any block. */
export const tooManyBits: i32 = i32.MAX_VALUE;

/** Larger parameters need the coding method with 5-bit parameters. */
const maxShortParameter: i32 = 14;

/**
 * The Rice-coded residual of a subframe: 2 to the power of the partition order equal partitions, each with its own
 * parameter. The partitions of all orders form a binary tree in an array: `2^order + i` is partition i, 1 is the whole
 * block, and 2n and 2n + 1 are the halves of n.
 */
export class Residual {
  /** The prediction error of each frame. Those of the predictor's warm-up are not coded. */
  readonly errors: usize;
  private sums: StaticArray<u64>;
  private parameters: StaticArray<i32>;
  private order: i32 = 0;
  private frames: i32 = 0;
  private warmUp: i32 = 0;

  constructor(
    blockSize: i32,
    private maxOrder: i32,
  ) {
    this.errors = allocate(4 * (blockSize + 4));
    this.sums = new StaticArray<u64>(2 << maxOrder);
    this.parameters = new StaticArray<i32>(2 << maxOrder);
  }

  /** Finds the partitions and parameters with the smallest size. Returns it in bits. */
  fit(frames: i32, warmUp: i32): i32 {
    this.frames = frames;
    this.warmUp = warmUp;
    let order = this.maxOrder;
    while (order > 0 && (frames & ((1 << order) - 1) || frames >> order <= warmUp)) order--;
    if (!this.sumPartitions(order)) return tooManyBits;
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
    const method = widest > maxShortParameter ? 1 : 0;
    out.write(method, 2);
    out.write(this.order, 4);
    for (let part = 0; part < parts; part++) {
      const parameter = this.parameters[parts + part];
      const start = this.startOf(part, this.order);
      out.write(parameter, 4 + method);
      out.writeRice(this.errors + 4 * start, this.startOf(part + 1, this.order) - start, parameter);
    }
  }

  /**
   * Sums the magnitudes in each partition. False: a sum exceeds 31 bits. Such a block is stored uncompressed, since
   * values may have been clipped to 32 bits.
   */
  private sumPartitions(order: i32): bool {
    const parts = 1 << order;
    for (let part = 0; part < parts; part++) {
      const from = this.errors + 4 * this.startOf(part, order);
      const sum = sumMagnitudes(from, this.errors + 4 * this.startOf(part + 1, order));
      if (sum >= <u64>i32.MAX_VALUE) return false;
      this.sums[parts + part] = sum;
    }
    for (let node = parts - 1; node > 0; node--) {
      this.sums[node] = this.sums[2 * node] + this.sums[2 * node + 1];
    }
    return true;
  }

  /** Finds the best parameter of each of 2^order partitions. Returns the size in bits. */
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

  /** The first coded frame of a partition. */
  private startOf(part: i32, order: i32): i32 {
    return part == 0 ? this.warmUp : part * (this.frames >> order);
  }
}

function sumMagnitudes(from: usize, to: usize): u64 {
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
