import { clearFloats, copyFloats, pointerTo } from './floats';
import { allocateFloats } from './memory';

/** A buffer that keeps the last `historyLength` samples in front of new ones, for FIR filters. */
export class History {
  private first: usize;
  private next: usize;
  private end: usize;

  constructor(
    private historyLength: i32,
    private maxCount: i32,
  ) {
    this.first = allocateFloats(this.length + 4);
    this.next = pointerTo(this.first, historyLength);
    this.end = pointerTo(this.first, this.length);
  }

  /** Has room for several blocks, so that samples rarely have to be moved to its beginning. */
  private get length(): i32 {
    return 2 * this.historyLength + 4 * this.maxCount;
  }

  /** Restarts with a shorter history, which saves space in the processor's cache. */
  restart(historyLength: i32): void {
    this.historyLength = historyLength;
    this.end = pointerTo(this.first, this.length);
    this.clear();
  }

  clear(): void {
    clearFloats(this.first, this.historyLength);
    this.next = pointerTo(this.first, this.historyLength);
  }

  /** Returns the address for the next `count` samples, at most `maxCount`. */
  advance(count: i32): usize {
    if (pointerTo(this.next, count) > this.end) {
      copyFloats(this.first, this.next - pointerTo(0, this.historyLength), this.historyLength);
      this.next = pointerTo(this.first, this.historyLength);
    }
    const pointer = this.next;
    this.next = pointerTo(pointer, count);
    return pointer;
  }
}
