import { clearFloats, copyFloats, pointerTo } from '../kit/floats';
import { allocate, allocateFloats } from '../kit/memory';
import { pieceBytes, pieceFrames } from './delay-lines';

/** The length of the crossfade after a change of taps, in pieces. */
const fadePieces: i32 = 48;

/** The size of a tap: its line, its delay in frames and its gain. */
const tapBytes: usize = 12;

/** Delay lines with many taps for each output channel. Changes of the taps are crossfaded. */
export class MultiTapDelay {
  readonly maxDelay: i32;
  private rows: usize;
  private rowBytes: usize;
  private capacity: i32;
  private head: i32 = 0;
  private written: i32 = 0;
  /** The taps of the left and then of the right channel, now and before the last change. */
  private taps: usize;
  private oldTaps: usize;
  private counts: StaticArray<i32> = new StaticArray<i32>(2);
  private oldCounts: StaticArray<i32> = new StaticArray<i32>(2);
  private fadedPieces: i32 = fadePieces;
  private oldOutput: usize = allocateFloats(2 * pieceFrames);

  constructor(
    private lines: i32,
    maxDelay: i32,
    private maxTaps: i32,
  ) {
    this.maxDelay = maxDelay;
    this.capacity = (maxDelay / pieceFrames + 2) * pieceFrames;
    const rowLength = this.capacity + pieceFrames;
    this.rowBytes = pointerTo(0, rowLength);
    this.rows = allocateFloats(lines * rowLength);
    this.taps = allocate(<u32>(2 * maxTaps) * <u32>tapBytes);
    this.oldTaps = allocate(<u32>(2 * maxTaps) * <u32>tapBytes);
  }

  /** Marks older contents as silence in place of clearing them, so the cost does not depend on the length. */
  clear(): void {
    for (let line = 0; line < this.lines; line++) {
      clearFloats(pointerTo(this.rowOf(line), this.capacity - pieceFrames), 2 * pieceFrames);
    }
    this.head = 0;
    this.written = 0;
    this.fadedPieces = fadePieces;
  }

  /** Whether no crossfade is running, so that new taps can be set. */
  get steady(): bool {
    return this.fadedPieces >= fadePieces;
  }

  /** Removes all taps. `add` sets the new ones. */
  beginTaps(): void {
    const taps = this.oldTaps;
    const counts = this.oldCounts;
    this.oldTaps = this.taps;
    this.oldCounts = this.counts;
    this.taps = taps;
    this.counts = counts;
    counts[0] = 0;
    counts[1] = 0;
    if (this.written > 0) this.fadedPieces = 0;
  }

  /** Adds a tap of a line to output channel 0 or 1. Taps beyond the longest delay are ignored. */
  add(channel: i32, line: i32, delay: i32, gain: f32): void {
    const count = this.counts[channel];
    if (count == this.maxTaps || delay < 0 || delay > this.maxDelay) return;
    const tap = this.taps + <usize>(channel * this.maxTaps + count) * tapBytes;
    store<i32>(tap, line);
    store<i32>(tap, delay, 4);
    store<f32>(tap, gain, 8);
    this.counts[channel] = count + 1;
  }

  /** Writes a piece to a line. Every line must be written before `read`. */
  write(line: i32, piece: usize): void {
    const row = this.rowOf(line);
    copyFloats(pointerTo(row, this.head), piece, pieceFrames);
    if (this.head == 0) copyFloats(pointerTo(row, this.capacity), piece, pieceFrames);
  }

  /** Writes a piece of both output channels. */
  read(left: usize, right: usize): void {
    this.sumTaps(this.taps, this.counts[0], left);
    this.sumTaps(this.taps + <usize>this.maxTaps * tapBytes, this.counts[1], right);
    if (!this.steady) {
      this.sumTaps(this.oldTaps, this.oldCounts[0], this.oldOutput);
      this.sumTaps(
        this.oldTaps + <usize>this.maxTaps * tapBytes,
        this.oldCounts[1],
        this.oldOutput + pieceBytes,
      );
      fade(this.oldOutput, left, this.fadedPieces);
      fade(this.oldOutput + pieceBytes, right, this.fadedPieces);
      this.fadedPieces++;
    }
    this.head += pieceFrames;
    if (this.head == this.capacity) this.head = 0;
    this.written = min(this.written + pieceFrames, this.capacity);
  }

  private rowOf(line: i32): usize {
    return this.rows + <usize>line * this.rowBytes;
  }

  /** Adds up the taps of one channel. */
  private sumTaps(tap: usize, count: i32, target: usize): void {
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
      if (delay >= this.written + pieceFrames) continue;
      let position = this.head - delay;
      if (position < 0) position += this.capacity;
      const source = pointerTo(this.rowOf(load<i32>(tap)), position);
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

/** Crossfades linearly from `from` to `to`. */
function fade(from: usize, to: usize, elapsed: i32): void {
  const step: f32 = 1 / <f32>(fadePieces * pieceFrames);
  let share = f32x4.splat(<f32>elapsed / <f32>fadePieces);
  share = f32x4.add(share, f32x4(0, step, 2 * step, 3 * step));
  for (let i: usize = 0; i < pieceBytes; i += 16) {
    const old = v128.load(from + i);
    v128.store(to + i, f32x4.add(old, f32x4.mul(share, f32x4.sub(v128.load(to + i), old))));
    share = f32x4.add(share, f32x4.splat(4 * step));
  }
}
