import { clearFloats, copyFloats, pointerTo } from '../kit/floats';
import { allocate, allocateFloats } from '../kit/memory';
import { pieceBytes, roomPiece } from './line-bank';

/** A change of taps fades over so many pieces. */
const fadePieces: i32 = 48;

/** A tap: the line, its delay in frames, and its gain. */
const tapBytes: usize = 12;

/**
 * Delay lines that both channels hear at many points at once, each an echo of its own. New points fade over
 * from the old ones.
 */
export class TapBank {
  readonly longest: i32;
  private rows: usize;
  private rowBytes: usize;
  private capacity: i32;
  private head: i32 = 0;
  private written: i32 = 0;
  /** Taps of the left channel, then of the right one: those heard, those before them, and those being set. */
  private taps: usize;
  private oldTaps: usize;
  private counts: StaticArray<i32> = new StaticArray<i32>(2);
  private oldCounts: StaticArray<i32> = new StaticArray<i32>(2);
  private faded: i32 = fadePieces;
  private echoes: usize = allocateFloats(2 * roomPiece);

  constructor(
    private lines: i32,
    longest: i32,
    private mostTaps: i32,
  ) {
    this.longest = longest;
    this.capacity = (longest / roomPiece + 2) * roomPiece;
    const rowLength = this.capacity + roomPiece;
    this.rowBytes = pointerTo(0, rowLength);
    this.rows = allocateFloats(lines * rowLength);
    this.taps = allocate(<u32>(2 * mostTaps) * <u32>tapBytes);
    this.oldTaps = allocate(<u32>(2 * mostTaps) * <u32>tapBytes);
  }

  /** What lies in the lines from before counts as silence: clearing costs the same for any length. */
  clear(): void {
    for (let line = 0; line < this.lines; line++) {
      clearFloats(pointerTo(this.rowOf(line), this.capacity - roomPiece), 2 * roomPiece);
    }
    this.head = 0;
    this.written = 0;
    this.faded = fadePieces;
  }

  /** Whether new taps can be set; until then the last ones are still fading in. */
  get steady(): bool {
    return this.faded >= fadePieces;
  }

  /** Begins a new set of taps. */
  retune(): void {
    const taps = this.oldTaps;
    const counts = this.oldCounts;
    this.oldTaps = this.taps;
    this.oldCounts = this.counts;
    this.taps = taps;
    this.counts = counts;
    counts[0] = 0;
    counts[1] = 0;
    if (this.written > 0) this.faded = 0;
  }

  /** Lets channel 0 or 1 hear a line `delay` frames late. Taps beyond the longest delay are left out. */
  add(channel: i32, line: i32, delay: i32, gain: f32): void {
    const count = this.counts[channel];
    if (count == this.mostTaps || delay < 0 || delay > this.longest) return;
    const tap = this.taps + <usize>(channel * this.mostTaps + count) * tapBytes;
    store<i32>(tap, line);
    store<i32>(tap, delay, 4);
    store<f32>(tap, gain, 8);
    this.counts[channel] = count + 1;
  }

  /** Puts a piece into a line; every line must get one before `read`. */
  write(line: i32, piece: usize): void {
    const row = this.rowOf(line);
    copyFloats(pointerTo(row, this.head), piece, roomPiece);
    if (this.head == 0) copyFloats(pointerTo(row, this.capacity), piece, roomPiece);
  }

  /** Writes what both channels hear. */
  read(left: usize, right: usize): void {
    this.gather(this.taps, this.counts[0], left);
    this.gather(this.taps + <usize>this.mostTaps * tapBytes, this.counts[1], right);
    if (!this.steady) {
      this.gather(this.oldTaps, this.oldCounts[0], this.echoes);
      this.gather(
        this.oldTaps + <usize>this.mostTaps * tapBytes,
        this.oldCounts[1],
        this.echoes + pieceBytes,
      );
      fade(this.echoes, left, this.faded);
      fade(this.echoes + pieceBytes, right, this.faded);
      this.faded++;
    }
    this.head += roomPiece;
    if (this.head == this.capacity) this.head = 0;
    this.written = min(this.written + roomPiece, this.capacity);
  }

  private rowOf(line: i32): usize {
    return this.rows + <usize>line * this.rowBytes;
  }

  /** Adds up the taps of one channel. */
  private gather(tap: usize, count: i32, target: usize): void {
    let sum0 = f32x4.splat(0);
    let sum1 = sum0;
    let sum2 = sum0;
    let sum3 = sum0;
    let sum4 = sum0;
    let sum5 = sum0;
    let sum6 = sum0;
    let sum7 = sum0;
    for (const end = tap + <usize>count * tapBytes; tap < end; tap += tapBytes) {
      const delay = load<i32>(tap, 4);
      if (delay >= this.written + roomPiece) continue;
      let place = this.head - delay;
      if (place < 0) place += this.capacity;
      const source = pointerTo(this.rowOf(load<i32>(tap)), place);
      const gain = v128.load32_splat(tap, 8);
      sum0 = f32x4.add(sum0, f32x4.mul(gain, v128.load(source)));
      sum1 = f32x4.add(sum1, f32x4.mul(gain, v128.load(source, 16)));
      sum2 = f32x4.add(sum2, f32x4.mul(gain, v128.load(source, 32)));
      sum3 = f32x4.add(sum3, f32x4.mul(gain, v128.load(source, 48)));
      sum4 = f32x4.add(sum4, f32x4.mul(gain, v128.load(source, 64)));
      sum5 = f32x4.add(sum5, f32x4.mul(gain, v128.load(source, 80)));
      sum6 = f32x4.add(sum6, f32x4.mul(gain, v128.load(source, 96)));
      sum7 = f32x4.add(sum7, f32x4.mul(gain, v128.load(source, 112)));
    }
    v128.store(target, sum0);
    v128.store(target, sum1, 16);
    v128.store(target, sum2, 32);
    v128.store(target, sum3, 48);
    v128.store(target, sum4, 64);
    v128.store(target, sum5, 80);
    v128.store(target, sum6, 96);
    v128.store(target, sum7, 112);
  }
}

/** Brings `to` in over `from`. */
function fade(from: usize, to: usize, elapsed: i32): void {
  const step: f32 = 1 / <f32>(fadePieces * roomPiece);
  let share = f32x4.splat(<f32>elapsed / <f32>fadePieces);
  share = f32x4.add(share, f32x4(0, step, 2 * step, 3 * step));
  for (let i: usize = 0; i < pieceBytes; i += 16) {
    const old = v128.load(from + i);
    v128.store(to + i, f32x4.add(old, f32x4.mul(share, f32x4.sub(v128.load(to + i), old))));
    share = f32x4.add(share, f32x4.splat(4 * step));
  }
}
