import { floatAt, setFloat } from './floats';

/** In Hz: far below what is heard, so that low tones keep their shape. */
const corner: f64 = 12;

/** So long may a wave stay near 0 between two peaks, in seconds. */
const longestRest: f32 = 0.025;
/** How fast the offset goes once the sound has ended, in seconds. */
const release: f64 = 0.005;
const silence: f32 = 1e-12;

/**
 * Brings the middle of a channel's waves back to 0. The middle is smoothed three times over, or the waves themselves
 * would be in it and bend what should stay level, such as the top of a clipped bass.
 */
export class OffsetRemover {
  private first: f32 = 0;
  private second: f32 = 0;
  private offset: f32 = 0;
  /** Frames since a sample was as far out as the offset. The middle of waves that never get there is elsewhere. */
  private rest: i32 = 0;
  private share: f32;
  private fall: f32;
  private longest: i32;

  constructor(rate: f32) {
    this.share = <f32>(1 - Math.exp((-2 * Math.PI * corner) / rate));
    this.fall = <f32>Math.exp(-1 / (release * rate));
    this.longest = <i32>(longestRest * rate);
  }

  clear(): void {
    this.first = 0;
    this.second = 0;
    this.offset = 0;
    this.rest = 0;
  }

  apply(samples: usize, count: i32): void {
    const share = this.share;
    let first = this.first;
    let second = this.second;
    let offset = this.offset;
    let rest = this.rest;
    for (let i = 0; i < count; i++) {
      const sample = floatAt(samples, i);
      first += share * (sample - first);
      second += share * (first - second);
      offset += share * (second - offset);
      rest = abs(sample) > 0.5 * abs(offset) ? 0 : rest + 1;
      if (rest > this.longest) {
        rest = this.longest;
        first *= this.fall;
        second *= this.fall;
        offset *= this.fall;
        if (abs(offset) < silence) first = second = offset = 0;
      }
      setFloat(samples, i, sample - offset);
    }
    this.first = first;
    this.second = second;
    this.offset = offset;
    this.rest = rest;
  }
}
