import { floatAt, setFloat } from '../kit/floats';

/** Less than this is nothing: the smallest numbers are slow to compute with. */
const nothing: f64 = 1e-12;

/** A gain, in dB or as a factor, that follows another as fast as its times allow. */
export class Follower {
  /** Long times move it by less than 32 bits can tell. */
  private gain: f64 = 0;
  private rise: f64 = 1;
  private fall: f64 = 1;

  constructor(private rate: f32) {}

  restart(gain: f64): void {
    this.gain = gain;
  }

  /** In these times, in ms, all but a third of the way up and down is done. */
  set(rise: f32, fall: f32): void {
    this.rise = shareIn(rise, this.rate);
    this.fall = shareIn(fall, this.rate);
  }

  /** Follows the gains of a row in place. */
  apply(gains: usize, count: i32): void {
    const rise = this.rise;
    const fall = this.fall;
    let gain = this.gain;
    for (let i = 0; i < count; i++) {
      const way = floatAt(gains, i) - gain;
      gain += way * (way > 0 ? rise : fall);
      setFloat(gains, i, <f32>gain);
    }
    this.gain = Math.abs(gain) < nothing ? 0 : gain;
  }
}

/** The part of a way that is done in each frame when all but a third takes so many ms. */
export function shareIn(milliseconds: f32, rate: f32): f64 {
  return milliseconds > 0 ? 1 - Math.exp(-1000 / (<f64>milliseconds * rate)) : 1;
}
