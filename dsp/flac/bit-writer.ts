import { allocate } from '../kit/memory';
import { crc16 } from './crc';

/** Writes big-endian numbers of any width to memory of its own. */
export class BitWriter {
  readonly start: usize;
  /** The address of the next whole byte. */
  private position: usize;
  /** The bits after the last whole byte, left-aligned. */
  private pending: u64 = 0;
  private used: i32 = 0;

  constructor(bytes: i32) {
    // Every write stores eight bytes, of which the last ones may lie beyond the end.
    this.start = allocate(bytes + 8);
    this.position = this.start;
  }

  restart(): void {
    this.position = this.start;
    this.pending = 0;
    this.used = 0;
  }

  /** The number of whole bytes since the start. */
  get length(): i32 {
    return <i32>(this.position - this.start);
  }

  /** Writes the lowest `width` bits of `value`, at most 56. */
  write(value: u64, width: i32): void {
    const used = this.used + width;
    const pending = this.pending | ((value & ((1 << (<u64>width)) - 1)) << (64 - used));
    storeBytes(this.position, pending);
    this.position += used >> 3;
    this.pending = pending << (used & ~7);
    this.used = used & 7;
  }

  /** Pads the last byte with zeros. */
  align(): void {
    if (this.used > 0) this.write(0, 8 - this.used);
  }

  /** The CRC-16 of all whole bytes. */
  checksum(): u32 {
    return crc16(this.start, this.position);
  }

  /**
   * Writes Rice codes. Each value is zigzag-encoded, its high bits are stored in unary, and its lowest `parameter` bits
   * follow.
   */
  writeRice(numbers: usize, count: i32, parameter: i32): void {
    const end = numbers + 4 * <usize>count;
    const stop = (<u32>1) << parameter;
    const shortest = parameter + 1;
    let position = this.position;
    let pending = this.pending;
    let used = this.used;
    for (; numbers < end; numbers += 4) {
      const number = load<i32>(numbers);
      const zigzag = <u32>((number << 1) ^ (number >> 31));
      let zeros = zigzag >> parameter;
      while (zeros + shortest > 56) {
        storeBytes(position, pending);
        position += 3;
        pending <<= 24;
        zeros -= 24;
      }
      used += zeros + shortest;
      pending |= (<u64>((zigzag & (stop - 1)) | stop)) << (64 - used);
      storeBytes(position, pending);
      position += used >> 3;
      pending <<= used & ~7;
      used &= 7;
    }
    this.position = position;
    this.pending = pending;
    this.used = used;
  }
}

/** Stores eight bytes in big-endian order. */
function storeBytes(position: usize, bits: u64): void {
  const value = i64x2.splat(bits);
  v128.store64_lane(position, i8x16.shuffle(value, value, 7, 6, 5, 4, 3, 2, 1, 0, 7, 6, 5, 4, 3, 2, 1, 0), 0);
}
