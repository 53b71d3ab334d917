import { clearFloats, copyFloats, pointerTo } from './floats';
import { allocateFloats } from './memory';

/** A buffer that keeps the last `reach` samples in front of new ones, for FIR filters. */
export class History {
  private first: usize;
  private next: usize;
  private end: usize;

  constructor(
    private reach: i32,
    private maxCount: i32,
  ) {
    this.first = allocateFloats(this.length + 4);
    this.next = pointerTo(this.first, reach);
    this.end = pointerTo(this.first, this.length);
  }

  /** Has room for several blocks, so that samples rarely have to be moved to its beginning. */
  private get length(): i32 {
    return 2 * this.reach + 4 * this.maxCount;
  }

  /** Restarts with a shorter reach, which saves space in the processor's cache. */
  restart(reach: i32): void {
    this.reach = reach;
    this.end = pointerTo(this.first, this.length);
    this.clear();
  }

  clear(): void {
    clearFloats(this.first, this.reach);
    this.next = pointerTo(this.first, this.reach);
  }

  /** Returns the address for the next `count` samples, at most `maxCount`. */
  advance(count: i32): usize {
    if (pointerTo(this.next, count) > this.end) {
      copyFloats(this.first, this.next - pointerTo(0, this.reach), this.reach);
      this.next = pointerTo(this.first, this.reach);
    }
    const pointer = this.next;
    this.next = pointerTo(pointer, count);
    return pointer;
  }
}
