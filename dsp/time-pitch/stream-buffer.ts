import { clearFloats, copyFloats, pointerTo } from '../kit/floats';
import { allocateFloats, release } from '../kit/memory';

/**
 * A buffer between two stages of processing. Frames are appended at its end and discarded at its start. Positions count
 * from the start of the stream, and frames outside of the buffer read as silence.
 */
export class StreamBuffer {
  private samples: usize = 0;
  private capacity: i32 = 0;
  private start: i64 = 0;
  private length: i32 = 0;

  constructor(readonly channels: i32) {}

  get end(): i64 {
    return this.start + this.length;
  }

  /** Appends `count` frames, which the caller writes through `pointerAt`. Needs an open instance. */
  extend(count: i32): void {
    if (this.length + count > this.capacity) {
      const capacity = 2 * (this.length + count);
      const rows = allocateFloats(this.channels * capacity);
      for (let channel = 0; channel < this.channels; channel++) {
        copyFloats(pointerTo(rows, channel * capacity), this.row(channel), this.length);
      }
      release(this.samples);
      this.samples = rows;
      this.capacity = capacity;
    }
    this.length += count;
  }

  /** The address of a frame in the buffer. */
  pointerAt(channel: i32, frame: i64): usize {
    return pointerTo(this.row(channel), <i32>(frame - this.start));
  }

  /** Copies any range of the stream. */
  copy(target: usize, channel: i32, from: i64, count: i32): void {
    const before = <i32>min<i64>(count, max<i64>(0, this.start - from));
    const stored = <i32>max<i64>(0, min<i64>(count - before, this.end - from - before));
    clearFloats(target, before);
    if (stored > 0) copyFloats(pointerTo(target, before), this.pointerAt(channel, from + before), stored);
    clearFloats(pointerTo(target, before + stored), count - before - stored);
  }

  /** Discards frames before a position. */
  discardBefore(frame: i64): void {
    const count = <i32>min<i64>(this.length, frame - this.start);
    // The rest is moved only if it is the smaller part, so that the cost per frame stays constant.
    if (count < this.length / 2 || count <= 0) return;
    this.length -= count;
    for (let channel = 0; channel < this.channels; channel++) {
      copyFloats(this.row(channel), pointerTo(this.row(channel), count), this.length);
    }
    this.start += count;
  }

  private row(channel: i32): usize {
    return pointerTo(this.samples, channel * this.capacity);
  }
}
