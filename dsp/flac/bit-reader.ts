/** Reads numbers of any width, highest bit first, from bytes that 8 zeros follow. Behind them it finds only zeros. */
export class BitReader {
  private end: usize = 0;
  /** The next byte that has not been taken up whole. */
  private position: usize = 0;
  /** The next bits, at the top. Those that are not ready yet are the same that the next bytes hold. */
  private pending: u64 = 0;
  private ready: i32 = 0;

  open(start: usize, end: usize): void {
    this.end = end;
    this.position = start;
    this.pending = 0;
    this.ready = 0;
  }

  /** The bits up to the end; below 0 once more was read than there is. */
  get left(): i64 {
    return ((<i64>this.end - <i64>this.position) << 3) + this.ready;
  }

  /** Passes what is left of a byte, and answers where the next one is. */
  align(): usize {
    this.read(this.ready & 7);
    return this.position - (this.ready >> 3);
  }

  /** The next `width` bits; at most 32. */
  read(width: i32): u32 {
    this.fill();
    const value = <u32>((this.pending >> 1) >> (63 - width));
    this.pending <<= width;
    this.ready -= width;
    return value;
  }

  /** The same as a number that may be below 0. */
  readSigned(width: i32): i32 {
    return width == 0 ? 0 : <i32>(this.read(width) << (32 - width)) >> (32 - width);
  }

  /** How many zeros there are before the next one, which is passed too. */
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

  /** `count` numbers as `BitWriter.writeRice` stores them. */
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
      const folded = (zeros << parameter) | low;
      store<Sample>(numbers, <Sample>(<i32>(folded >> 1) ^ -(<i32>(folded & 1))));
    }
    this.position = position;
    this.pending = pending;
    this.ready = ready;
  }

  /** Makes at least 56 bits ready. */
  private fill(): void {
    if (this.position < this.end) this.pending |= loadBytes(this.position) >> this.ready;
    this.position += (63 - this.ready) >> 3;
    this.ready |= 56;
  }
}

/** Eight bytes, the first one highest. */
function loadBytes(position: usize): u64 {
  const value = v128.load64_zero(position);
  return i64x2.extract_lane(i8x16.shuffle(value, value, 7, 6, 5, 4, 3, 2, 1, 0, 7, 6, 5, 4, 3, 2, 1, 0), 0);
}
