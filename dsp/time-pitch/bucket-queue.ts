import { pointerTo } from '../kit/floats';
import { allocate } from '../kit/memory';

const bucketCount = 256;

/**
 * A priority queue of numbered items, ordered by power in steps of 3 dB. As a bucket queue, it pushes and pops in
 * constant time.
 */
export class BucketQueue {
  /**
   * A linked list for each bucket: its first item, and the item after each one. Items count from 1 here, and 0 ends a
   * list.
   */
  private heads: usize = allocate(4 * bucketCount);
  private nextItems: usize;
  /** A bit for each bucket that is not empty, the strongest one first. */
  private occupied: usize = allocate(bucketCount / 8);

  /** Items are numbered from 0 up to `count`. */
  constructor(count: i32) {
    this.nextItems = allocate(4 * count);
  }

  push(item: i32, power: f32): void {
    // The exponent of the power selects the bucket.
    const bucket = (bucketCount - 1 - (reinterpret<u32>(power) >> 23)) & (bucketCount - 1);
    const head = pointerTo(this.heads, bucket);
    store<i32>(pointerTo(this.nextItems, item), load<i32>(head));
    store<i32>(head, item + 1);
    const bits = this.occupied + ((<usize>bucket >> 6) << 3);
    store<u64>(bits, load<u64>(bits) | ((<u64>1) << (bucket & 63)));
  }

  /** Removes and returns the strongest item. -1: the queue is empty. */
  pop(): i32 {
    for (let part: usize = 0; part < <usize>bucketCount / 8; part += 8) {
      const bits = load<u64>(this.occupied + part);
      if (bits == 0) continue;
      const bucket = <i32>ctz(bits) + ((<i32>part) << 3);
      const head = pointerTo(this.heads, bucket);
      const item = load<i32>(head) - 1;
      const next = load<i32>(pointerTo(this.nextItems, item));
      store<i32>(head, next);
      if (next == 0) store<u64>(this.occupied + part, bits & (bits - 1));
      return item;
    }
    return -1;
  }
}
