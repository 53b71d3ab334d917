import { clearFloats, copyFloats, pointerTo } from './floats';
import { allocateFloats } from './memory';

/** A row of samples that keeps the last `reach` of them in front of those that arrive. */
export class History {
  private first: usize;
  private next: usize;
  private end: usize;

  constructor(
    private reach: i32,
    longest: i32,
  ) {
    // With room for several pieces, the samples behind are seldom moved.
    const length = 2 * reach + 4 * longest;
    this.first = allocateFloats(length + 4);
    this.next = pointerTo(this.first, reach);
    this.end = pointerTo(this.first, length);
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
