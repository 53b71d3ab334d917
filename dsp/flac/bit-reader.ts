/** Reads big-endian numbers of any width. Eight zeros must follow the bytes. Beyond them, it reads zeros. */
export class BitReader {
  private end: usize = 0;
  /** The address of the next byte that is not completely in `pending`. */
  private position: usize = 0;
  /**
   * The next bits, left-aligned. The first `ready` ones are valid. Those after them are loaded again by the next
   * `fill`.
   */
  private pending: u64 = 0;
  private ready: i32 = 0;

  open(start: usize, end: usize): void {
    this.end = end;
    this.position = start;
    this.pending = 0;
    this.ready = 0;
  }

  /** The number of bits up to the end. Negative: the reader has passed the end. */
  get left(): i64 {
    return ((<i64>this.end - <i64>this.position) << 3) + this.ready;
  }

  /** Skips to the next whole byte, and returns its address. */
  align(): usize {
    this.read(this.ready & 7);
    return this.position - (this.ready >> 3);
  }

  /** Reads up to 32 bits. */
  read(width: i32): u32 {
    this.fill();
    const value = <u32>((this.pending >> 1) >> (63 - width));
    this.pending <<= width;
    this.ready -= width;
    return value;
  }

  /** Reads a signed number of up to 32 bits in two's complement. */
  readSigned(width: i32): i32 {
    return width == 0 ? 0 : <i32>(this.read(width) << (32 - width)) >> (32 - width);
  }

  /** Counts the zeros before the next 1, and skips that, too. */
  readZeros(): u32 {
    let zeros: u32 = 0;
    this.fill();
    while (<i32>clz(this.pending) >= this.ready && this.position < this.end) {
      zeros += this.ready;
      this.pending = 0;
      this.ready = 0;
      this.fill();
    }
    const run = min(<i32>clz(this.pending), this.ready - 1);
    this.pending <<= run + 1;
    this.ready -= run + 1;
    return zeros + run;
  }

  /** Reads `count` Rice codes. */
  readRice<Sample>(numbers: usize, count: i32, parameter: i32): void {
    const last = numbers + sizeof<Sample>() * count;
    const end = this.end;
    let position = this.position;
    let pending = this.pending;
    let ready = this.ready;
    for (; numbers < last; numbers += sizeof<Sample>()) {
      if (position < end) pending |= loadBytes(position) >> ready;
      position += (63 - ready) >> 3;
      ready |= 56;
      let zeros = <u32>clz(pending);
      const width = <i32>zeros + 1 + parameter;
      let low: u32;
      if (width <= ready) {
        low = <u32>((((pending << zeros) << 1) >> 1) >> (63 - parameter));
        pending <<= width;
        ready -= width;
      } else {
        this.position = position;
        this.pending = pending;
        this.ready = ready;
        zeros = this.readZeros();
        low = this.read(parameter);
        if (this.left < 0) return;
        position = this.position;
        pending = this.pending;
        ready = this.ready;
      }
      const zigzag = (zeros << parameter) | low;
      store<Sample>(numbers, <Sample>(<i32>(zigzag >> 1) ^ -(<i32>(zigzag & 1))));
    }
    this.position = position;
    this.pending = pending;
    this.ready = ready;
  }

  /** Fills `pending` with at least 56 bits. */
  private fill(): void {
    if (this.position < this.end) this.pending |= loadBytes(this.position) >> this.ready;
    this.position += (63 - this.ready) >> 3;
    this.ready |= 56;
  }
}

/** Loads eight bytes in big-endian order. */
function loadBytes(position: usize): u64 {
  const value = v128.load64_zero(position);
  return i64x2.extract_lane(i8x16.shuffle(value, value, 7, 6, 5, 4, 3, 2, 1, 0, 7, 6, 5, 4, 3, 2, 1, 0), 0);
}
