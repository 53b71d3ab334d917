import { clearFloats, copyFloats, pointerTo } from './floats';
import { allocateFloats } from './memory';

/** Samples on each side that fractional delays are interpolated from. */
export const tapHalfWidth = 8;

/** Smaller samples become 0, or a feedback loop would decay to denormals, which are slow to compute with. */
const minSample: f32 = 1e-20;

/** The first samples of the ring buffer are repeated behind the last, so that short reads don't have to wrap. */
const repeated = 2 * tapHalfWidth;

/**
 * A delay line for one channel: a ring buffer. Delays count from the next sample, so that the newest one has a delay
 * of 1. Clearing takes constant time: everything before it reads as silence.
 */
export class DelayLine {
  private ring: usize;
  private length: i32;
  private next: i32 = 0;
  /** Samples since it was cleared. */
  private age: i32 = 0;

  constructor(maxDelay: i32) {
    this.length = maxDelay + repeated;
    this.ring = allocateFloats(this.length + repeated);
  }

  clear(): void {
    this.age = 0;
    this.next = repeated;
    clearFloats(this.ring, repeated);
  }

  push(sample: f32): void {
    if (abs(sample) < minSample) sample = 0;
    const pointer = pointerTo(this.ring, this.next);
    store<f32>(pointer, sample);
    if (this.next < repeated) store<f32>(pointer + pointerTo(0, this.length), sample);
    this.next = this.next + 1 == this.length ? 0 : this.next + 1;
    if (this.age < this.length) this.age++;
  }

  /** Writes at most as many samples as the line is long. */
  write(samples: usize, count: i32): void {
    const ahead = min(count, this.length - this.next);
    copyFloats(pointerTo(this.ring, this.next), samples, ahead);
    copyFloats(this.ring, pointerTo(samples, ahead), count - ahead);
    if (this.next < repeated || ahead < count)
      copyFloats(pointerTo(this.ring, this.length), this.ring, repeated);
    this.next += count;
    if (this.next >= this.length) this.next -= this.length;
    this.age = min(this.age + count, this.length);
  }

  /** Copies `count` samples, the oldest of which has the given delay. `delay` is at least `count`. */
  read(target: usize, delay: i32, count: i32): void {
    const silent = min(count, max(0, delay - this.age));
    clearFloats(target, silent);
    target = pointerTo(target, silent);
    count -= silent;
    const first = this.wrapped(delay - silent);
    const ahead = min(count, this.length - first);
    copyFloats(target, pointerTo(this.ring, first), ahead);
    copyFloats(pointerTo(target, ahead), this.ring, count - ahead);
  }

  /**
   * The address of 16 successive samples, the oldest of which has the given delay. All are 0 if the newest one lies
   * before `clear`.
   */
  row(delay: i32): usize {
    return pointerTo(this.ring, this.wrapped(min(delay, min(this.age + repeated, this.length))));
  }

  private wrapped(delay: i32): i32 {
    const pointer = this.next - delay;
    return pointer < 0 ? pointer + this.length : pointer;
  }
}
