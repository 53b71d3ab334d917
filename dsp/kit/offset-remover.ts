import { floatAt, setFloat } from './floats';

/** In Hz: far below what is heard, so that low tones keep their shape. */
const corner: f64 = 10;

/** Brings the middle of a channel's waves back to 0. */
export class OffsetRemover {
  private offset: f32 = 0;
  private share: f32;

  constructor(rate: f32) {
    this.share = <f32>(1 - Math.exp((-2 * Math.PI * corner) / rate));
  }

  clear(): void {
    this.offset = 0;
  }

  apply(samples: usize, count: i32): void {
    let offset = this.offset;
    for (let i = 0; i < count; i++) {
      const sample = floatAt(samples, i);
      offset += this.share * (sample - offset);
      setFloat(samples, i, sample - offset);
    }
    this.offset = offset;
  }
}
