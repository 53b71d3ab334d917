import { floatAt, setFloat } from './floats';

/** The cutoff frequency in Hz, far enough below audible tones to preserve their waveform. */
const cutoff: f64 = 12;

/** The longest half-wave, in seconds. */
const maxHalfWave: f32 = 0.025;
/** After this time closer to 0 than its offset, in seconds, a sound counts as stopped. */
const maxQuietTime: f32 = 0.002;
/** For that, it must also stay below this share of its peak, which decays with this time constant, in seconds. */
const quietShare: f32 = 1 / 32;
const peakDecay: f64 = 0.05;
/** The time constant with which the offset decays once the sound has stopped, in seconds. */
const decay: f64 = 0.005;
const silence: f32 = 1e-12;

/**
 * Removes the DC offset of a channel. Three one-pole low-passes in series estimate it: with fewer, it would follow the
 * waves, and tilt flat parts such as the peaks of a clipped bass. Silence and a constant input pass unchanged.
 */
export class DcBlocker {
  private first: f32 = 0;
  private second: f32 = 0;
  private offset: f32 = 0;
  /** The last sample that was not 0, and the number of frames since the last zero crossing. */
  private last: f32 = 0;
  private halfWaveFrames: i32 = 0;
  /** The decaying peak, and the number of frames for which the sound has been at rest. */
  private peak: f32 = 0;
  private quietFrames: i32 = 0;
  private coefficient: f32;
  private decayFactor: f32;
  private peakFactor: f32;
  private maxHalfWaveFrames: i32;
  private maxQuietFrames: i32;

  constructor(rate: f32) {
    this.coefficient = <f32>(1 - Math.exp((-2 * Math.PI * cutoff) / rate));
    this.decayFactor = <f32>Math.exp(-1 / (decay * rate));
    this.peakFactor = <f32>Math.exp(-1 / (peakDecay * rate));
    this.maxQuietFrames = <i32>(maxQuietTime * rate);
    this.maxHalfWaveFrames = <i32>(maxHalfWave * rate);
    this.halfWaveFrames = this.maxHalfWaveFrames;
  }

  clear(): void {
    this.first = 0;
    this.second = 0;
    this.offset = 0;
    this.last = 0;
    this.halfWaveFrames = this.maxHalfWaveFrames;
    this.peak = 0;
    this.quietFrames = 0;
  }

  /** Works in place on the `change` that a distortion makes to its `input`, whose zero crossings are counted. */
  apply(change: usize, input: usize, count: i32): void {
    const coefficient = this.coefficient;
    let first = this.first;
    let second = this.second;
    let offset = this.offset;
    let last = this.last;
    let halfWaveFrames = this.halfWaveFrames;
    let peak = this.peak;
    let quietFrames = this.quietFrames;
    for (let i = 0; i < count; i++) {
      const sample = floatAt(change, i);
      const inputSample = floatAt(input, i);
      if (inputSample * last < 0) halfWaveFrames = 0;
      if (inputSample != 0) last = inputSample;
      peak = max(abs(inputSample), peak * this.peakFactor);
      const isQuiet = abs(inputSample) <= quietShare * peak && abs(inputSample + sample) < abs(offset);
      quietFrames = isQuiet ? quietFrames + 1 : 0;
      if (halfWaveFrames < this.maxHalfWaveFrames && quietFrames < this.maxQuietFrames) {
        halfWaveFrames++;
        first += coefficient * (sample - first);
        second += coefficient * (first - second);
        offset += coefficient * (second - offset);
      } else {
        first *= this.decayFactor;
        second *= this.decayFactor;
        offset *= this.decayFactor;
        if (abs(offset) < silence) first = second = offset = 0;
      }
      setFloat(change, i, sample - offset);
    }
    this.first = first;
    this.second = second;
    this.offset = offset;
    this.last = last;
    this.halfWaveFrames = halfWaveFrames;
    this.peak = peak < silence ? 0 : peak;
    this.quietFrames = quietFrames;
  }
}
