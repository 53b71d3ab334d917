import { allocate } from '../kit/memory';
import { crc16 } from './crc';

/** Writes numbers of any width, highest bit first, into a block of memory that it owns. */
export class BitWriter {
  readonly start: usize;
  /** Where the next whole byte goes. */
  private position: usize;
  /** The bits after the last whole byte, at the top. */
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

  /** Whole bytes written since the start. */
  get length(): i32 {
    return <i32>(this.position - this.start);
  }

  /** The lowest `width` bits of `value`; at most 56. */
  write(value: u64, width: i32): void {
    const used = this.used + width;
    const pending = this.pending | ((value & ((1 << (<u64>width)) - 1)) << (64 - used));
    storeBytes(this.position, pending);
    this.position += used >> 3;
    this.pending = pending << (used & ~7);
    this.used = used & 7;
  }

  /** Fills the last byte with zeros. */
  align(): void {
    if (this.used > 0) this.write(0, 8 - this.used);
  }

  /** The checksum of all whole bytes. */
  checksum(): u32 {
    return crc16(this.start, this.position);
  }

  /** Each number as a Rice code: what lies above its lowest `parameter` bits as so many zeros, a one, those bits. */
  writeRice(numbers: usize, count: i32, parameter: i32): void {
    const end = numbers + 4 * <usize>count;
    const stop = (<u32>1) << parameter;
    const shortest = parameter + 1;
    let position = this.position;
    let pending = this.pending;
    let used = this.used;
    for (; numbers < end; numbers += 4) {
      const number = load<i32>(numbers);
      const folded = <u32>((number << 1) ^ (number >> 31));
      let zeros = folded >> parameter;
      while (zeros + shortest > 56) {
        storeBytes(position, pending);
        position += 3;
        pending <<= 24;
        zeros -= 24;
      }
      used += zeros + shortest;
      pending |= (<u64>((folded & (stop - 1)) | stop)) << (64 - used);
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

/** Stores eight bytes, the highest first. */
function storeBytes(position: usize, bits: u64): void {
  const value = i64x2.splat(bits);
  v128.store64_lane(position, i8x16.shuffle(value, value, 7, 6, 5, 4, 3, 2, 1, 0, 7, 6, 5, 4, 3, 2, 1, 0), 0);
}
