import { ease } from './ease';
import { copyFloats, floatAt, pointerTo, setFloat } from './floats';
import { allocateFloats } from './memory';

const fadeSeconds: f32 = 0.02;

/** The longest piece that a handover takes at a time. */
export const handoverPiece = 256;

/**
 * Fades from one process to its successor when something changes that neither can change while it runs, such as how
 * far its output lags. The successor hears the same input and first fills up unheard.
 */
export class Handover {
  /** Samples since the successor took over the input; -1 while there is none. */
  private elapsed: i32 = -1;
  private lag: i32 = 0;
  private copies: usize;
  private fadeFrames: f32;

  constructor(
    private channels: i32,
    rate: f32,
  ) {
    this.copies = allocateFloats(channels * handoverPiece);
    this.fadeFrames = max<f32>(1, rate * fadeSeconds);
  }

  get underway(): bool {
    return this.elapsed >= 0;
  }

  /** The successor starts now, and its output is complete after `lag` samples. */
  begin(lag: i32): void {
    this.elapsed = 0;
    this.lag = lag;
  }

  cancel(): void {
    this.elapsed = -1;
  }

  /** A copy of the input for the successor; its channels lie `copyStride` apart. */
  copy(samples: usize, stride: usize, count: i32): usize {
    for (let channel: usize = 0; channel < <usize>this.channels; channel++) {
      copyFloats(this.copies + channel * this.copyStride, samples + channel * stride, count);
    }
    return this.copies;
  }

  get copyStride(): usize {
    return pointerTo(0, handoverPiece);
  }

  /** Mixes the successor's output, written over the copy, into `samples`. Answers whether it is all that is heard. */
  mix(samples: usize, stride: usize, count: i32): bool {
    const waited = this.elapsed - this.lag;
    this.elapsed += count;
    if (waited + count <= 0) return false;
    for (let channel: usize = 0; channel < <usize>this.channels; channel++) {
      const copy = this.copies + channel * this.copyStride;
      const mixed = samples + channel * stride;
      for (let i = 0; i < count; i++) {
        const share = ease(min<f32>(1, max<f32>(0, <f32>(waited + i) / this.fadeFrames)));
        setFloat(mixed, i, floatAt(mixed, i) + share * (floatAt(copy, i) - floatAt(mixed, i)));
      }
    }
    if (<f32>(waited + count) < this.fadeFrames) return false;
    this.elapsed = -1;
    return true;
  }
}
