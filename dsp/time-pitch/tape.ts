import { clearFloats, copyFloats, pointerTo } from '../kit/floats';
import { allocateFloats, release } from '../kit/memory';

/**
 * Sound on its way from one stage to the next. It grows at its end, is forgotten at its front, and there is silence
 * before and after it. Frames count from the start of the sound.
 */
export class Tape {
  private rows: usize = 0;
  private room: i32 = 0;
  private first: i64 = 0;
  private length: i32 = 0;

  constructor(readonly channels: i32) {}

  get end(): i64 {
    return this.first + this.length;
  }

  /** Adds `count` frames, which the caller writes with `at`. The instance must be open. */
  extend(count: i32): void {
    if (this.length + count > this.room) {
      const room = 2 * (this.length + count);
      const rows = allocateFloats(this.channels * room);
      for (let channel = 0; channel < this.channels; channel++) {
        copyFloats(pointerTo(rows, channel * room), this.row(channel), this.length);
      }
      release(this.rows);
      this.rows = rows;
      this.room = room;
    }
    this.length += count;
  }

  /** A frame that the tape holds. */
  at(channel: i32, frame: i64): usize {
    return pointerTo(this.row(channel), <i32>(frame - this.first));
  }

  /** Copies any stretch of time. */
  copy(target: usize, channel: i32, from: i64, count: i32): void {
    const before = <i32>min<i64>(count, max<i64>(0, this.first - from));
    const held = <i32>max<i64>(0, min<i64>(count - before, this.end - from - before));
    clearFloats(target, before);
    if (held > 0) copyFloats(pointerTo(target, before), this.at(channel, from + before), held);
    clearFloats(pointerTo(target, before + held), count - before - held);
  }

  /** Nobody asks for frames before `frame` any more. */
  forget(frame: i64): void {
    const count = <i32>min<i64>(this.length, frame - this.first);
    // Moving the rest pays once it is the smaller part.
    if (count < this.length / 2 || count <= 0) return;
    this.length -= count;
    for (let channel = 0; channel < this.channels; channel++) {
      copyFloats(this.row(channel), pointerTo(this.row(channel), count), this.length);
    }
    this.first += count;
  }

  private row(channel: i32): usize {
    return pointerTo(this.rows, channel * this.room);
  }
}
