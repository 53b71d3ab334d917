import { clearFloats, copyFloats, pointerTo } from './floats';
import { allocateFloats } from './memory';

/** How many samples to either side make a place between two samples. */
export const tapReach = 8;

/** What circles in a loop ends here: the smallest numbers are slow to compute with. */
const inaudible: f32 = 1e-20;

/** The first samples stand a second time behind the last, so that nobody who reads a few of them has to wrap. */
const repeated = 2 * tapReach;

/**
 * The past of one channel. Delays count from the sample that comes next: the newest one lies 1 back. What lies before
 * `clear` is silence, and clearing takes the same time for any length.
 */
export class DelayLine {
  private ring: usize;
  private length: i32;
  private next: i32 = 0;
  /** Samples since it was cleared. */
  private age: i32 = 0;

  constructor(longest: i32) {
    this.length = longest + repeated;
    this.ring = allocateFloats(this.length + repeated);
  }

  clear(): void {
    this.age = 0;
    this.next = repeated;
    clearFloats(this.ring, repeated);
  }

  push(sample: f32): void {
    if (abs(sample) < inaudible) sample = 0;
    const place = pointerTo(this.ring, this.next);
    store<f32>(place, sample);
    if (this.next < repeated) store<f32>(place + pointerTo(0, this.length), sample);
    this.next = this.next + 1 == this.length ? 0 : this.next + 1;
    if (this.age < this.length) this.age++;
  }

  /** Takes in at most as many samples as the line is long. */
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

  /** Copies `count` samples from `delay` back on; `delay` is at least `count`. */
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

  /** Where 16 samples lie in a row, the oldest of them `delay` back. All are silent when the last of them is. */
  row(delay: i32): usize {
    return pointerTo(this.ring, this.wrapped(min(delay, min(this.age + repeated, this.length))));
  }

  private wrapped(delay: i32): i32 {
    const place = this.next - delay;
    return place < 0 ? place + this.length : place;
  }
}
