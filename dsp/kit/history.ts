import { clearFloats, copyFloats, pointerTo } from './floats';
import { allocateFloats } from './memory';

/** A row of samples that keeps the last `reach` of them in front of those that arrive. */
export class History {
  private first: usize;
  private next: usize;
  private end: usize;

  constructor(
    private reach: i32,
    private longest: i32,
  ) {
    this.first = allocateFloats(this.length + 4);
    this.next = pointerTo(this.first, reach);
    this.end = pointerTo(this.first, this.length);
  }

  /** With room for several pieces, the samples behind are seldom moved. */
  private get length(): i32 {
    return 2 * this.reach + 4 * this.longest;
  }

  /** Starts over with a shorter reach than it has room for: what it doesn't touch leaves room in the processor's cache. */
  restart(reach: i32): void {
    this.reach = reach;
    this.end = pointerTo(this.first, this.length);
    this.clear();
  }

  clear(): void {
    clearFloats(this.first, this.reach);
    this.next = pointerTo(this.first, this.reach);
  }

  /** Where the next `count` samples go, at most `longest`. */
  advance(count: i32): usize {
    if (pointerTo(this.next, count) > this.end) {
      copyFloats(this.first, this.next - pointerTo(0, this.reach), this.reach);
      this.next = pointerTo(this.first, this.reach);
    }
    const place = this.next;
    this.next = pointerTo(place, count);
    return place;
  }
}
