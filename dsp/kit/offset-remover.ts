import { floatAt, setFloat } from './floats';

/** The cutoff frequency in Hz, far enough below audible tones to preserve their waveform. */
const corner: f64 = 12;

/** The longest half-wave, in seconds. */
const longestHalf: f32 = 0.025;
/** A sound that stays closer to 0 than its offset for longer, in seconds, has stopped. */
const longestRest: f32 = 0.002;
/** It must also stay below this share of its peak, which decays with this time constant, in seconds. */
const rest: f32 = 1 / 32;
const reachSeconds: f64 = 0.05;
/** The time constant with which the offset decays once the sound has stopped. */
const release: f64 = 0.005;
const silence: f32 = 1e-12;

/**
 * Removes the DC offset of a channel. Three one-pole low-passes in series estimate it: with fewer, it would follow the
 * waves, and tilt level parts such as the peaks of a clipped bass. Silence and a constant level pass unchanged.
 */
export class OffsetRemover {
  private first: f32 = 0;
  private second: f32 = 0;
  private offset: f32 = 0;
  /** The last sample that was not 0, and the number of frames since the last zero crossing. */
  private last: f32 = 0;
  private half: i32 = 0;
  /** The decaying peak, and the number of frames for which the sound has been at rest. */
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

  /** Works in place on `samples`, the processed `sound`. Zero crossings are counted in the latter. */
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
