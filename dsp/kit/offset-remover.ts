import { floatAt, setFloat } from './floats';

/** In Hz: far below what is heard, so that low tones keep their shape. */
const corner: f64 = 12;

/** What stays on one side of 0 for longer, in seconds, is no wave. */
const longestHalf: f32 = 0.025;
/** The middle of waves lies within them: a sound that stays closer to 0 for as long, in seconds, has stopped. */
const longestRest: f32 = 0.002;
/** Beside what its waves reached in the last while of so many seconds, a sound that rests is as faint as this. */
const rest: f32 = 1 / 32;
const reachSeconds: f64 = 0.05;
/** How fast the offset goes once there are no more waves, in seconds. */
const release: f64 = 0.005;
const silence: f32 = 1e-12;

/**
 * Brings the middle of a channel's waves back to 0. The middle is smoothed three times over, or the waves themselves
 * would be in it and bend what should stay level, such as the top of a clipped bass. Silence and a steady level have no
 * waves, and pass.
 */
export class OffsetRemover {
  private first: f32 = 0;
  private second: f32 = 0;
  private offset: f32 = 0;
  /** The last sample of the sound that was not 0, and for how many frames it has stayed on its side. */
  private last: f32 = 0;
  private half: i32 = 0;
  /** How far its waves went of late, and for how many frames it has rested. */
  private reach: f32 = 0;
  private rested: i32 = 0;
  private share: f32;
  private fall: f32;
  private forget: f32;
  private longest: i32;
  private restFrames: i32;

  constructor(rate: f32) {
    this.share = <f32>(1 - Math.exp((-2 * Math.PI * corner) / rate));
    this.fall = <f32>Math.exp(-1 / (release * rate));
    this.forget = <f32>Math.exp(-1 / (reachSeconds * rate));
    this.restFrames = <i32>(longestRest * rate);
    this.longest = <i32>(longestHalf * rate);
    this.half = this.longest;
  }

  clear(): void {
    this.first = 0;
    this.second = 0;
    this.offset = 0;
    this.last = 0;
    this.half = this.longest;
    this.reach = 0;
    this.rested = 0;
  }

  /** Works in place on `samples`, which `sound` has become: its own crossings of 0 tell where there are waves. */
  apply(samples: usize, sound: usize, count: i32): void {
    const share = this.share;
    let first = this.first;
    let second = this.second;
    let offset = this.offset;
    let last = this.last;
    let half = this.half;
    let reach = this.reach;
    let rested = this.rested;
    for (let i = 0; i < count; i++) {
      const sample = floatAt(samples, i);
      const wave = floatAt(sound, i);
      if (wave * last < 0) half = 0;
      if (wave != 0) last = wave;
      reach = max(abs(wave), reach * this.forget);
      const rests = abs(wave) <= rest * reach && abs(wave + sample) < abs(offset);
      rested = rests ? rested + 1 : 0;
      if (half < this.longest && rested < this.restFrames) {
        half++;
        first += share * (sample - first);
        second += share * (first - second);
        offset += share * (second - offset);
      } else {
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
    this.last = last;
    this.half = half;
    this.reach = reach < silence ? 0 : reach;
    this.rested = rested;
  }
}
