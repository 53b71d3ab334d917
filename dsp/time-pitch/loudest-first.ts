import { pointerTo } from '../kit/floats';
import { allocate } from '../kit/memory';

const levels = 256;

/** Hands numbered things out by how loud they are, to the nearest 3 dB. Putting and taking cost the same for any count. */
export class LoudestFirst {
  /** The latest thing of each level, counted from 1, and for each thing the one before it. */
  private latest: usize = allocate(4 * levels);
  private before: usize;
  /** A bit for each level that has something, the loudest level first. */
  private filled: usize = allocate(levels / 8);

  /** Things are numbered from 0 up to `count`. */
  constructor(count: i32) {
    this.before = allocate(4 * count);
  }

  put(thing: i32, power: f32): void {
    // A power's exponent is its level.
    const level = (levels - 1 - (reinterpret<u32>(power) >> 23)) & (levels - 1);
    const latest = pointerTo(this.latest, level);
    store<i32>(pointerTo(this.before, thing), load<i32>(latest));
    store<i32>(latest, thing + 1);
    const bits = this.filled + ((<usize>level >> 6) << 3);
    store<u64>(bits, load<u64>(bits) | ((<u64>1) << (level & 63)));
  }

  /** The loudest thing, or -1 when none is left. */
  take(): i32 {
    for (let part: usize = 0; part < <usize>levels / 8; part += 8) {
      const bits = load<u64>(this.filled + part);
      if (bits == 0) continue;
      const level = <i32>ctz(bits) + ((<i32>part) << 3);
      const latest = pointerTo(this.latest, level);
      const thing = load<i32>(latest) - 1;
      const next = load<i32>(pointerTo(this.before, thing));
      store<i32>(latest, next);
      if (next == 0) store<u64>(this.filled + part, bits & (bits - 1));
      return thing;
    }
    return -1;
  }
}
