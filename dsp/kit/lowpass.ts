import { setFloat } from './floats';
import { allocateFloats } from './memory';

/**
 * The impulse response of a linear-phase low-pass, a sinc with a Kaiser window, at any point in time. Frequencies are
 * in cycles per sample. `pass` and `stop` are the edges of the transition band: the narrower, the longer the response.
 * `attenuation` is that of the stop band, in dB.
 */
export class Lowpass {
  /** The response is 0 this many samples before and after its middle. */
  readonly reach: f64;
  private width: f64;
  private shape: f64;
  private peak: f64;

  constructor(pass: f64, stop: f64, attenuation: f64) {
    this.reach = (attenuation - 7.95) / (14.36 * (stop - pass)) / 2;
    this.width = pass + stop;
    this.shape = 0.1102 * (attenuation - 8.7);
    this.peak = bessel(this.shape);
  }

  at(time: f64): f64 {
    const part = time / this.reach;
    if (part * part >= 1) return 0;
    const angle = Math.PI * this.width * time;
    const ideal = angle == 0 ? 1 : Math.sin(angle) / angle;
    return (this.width * ideal * bessel(this.shape * Math.sqrt(1 - part * part))) / this.peak;
  }
}

/** One whose transition band ends at half the sample rate, and is as narrow as `reach` samples on each side allow. */
export function halfRateLowpass(reach: i32, attenuation: f64): Lowpass {
  const half = (attenuation - 7.95) / (57.44 * reach);
  return new Lowpass(0.5 - half, 0.5 + half, attenuation);
}

/** The right half of that as a table, with `places` floats for each sample, padded with zeros. */
export function halfRateTable(reach: i32, attenuation: f64, places: i32): usize {
  const lowpass = halfRateLowpass(reach, attenuation);
  const table = allocateFloats(reach * places + 2);
  for (let i = 0; i < reach * places; i++) setFloat(table, i, <f32>lowpass.at(<f64>i / places));
  return table;
}

/** The modified Bessel function of order 0, for the Kaiser window. */
function bessel(x: f64): f64 {
  const square = (x * x) / 4;
  let sum: f64 = 1;
  let term: f64 = 1;
  for (let i: f64 = 1; term > sum * 1e-17; i++) {
    term *= square / (i * i);
    sum += term;
  }
  return sum;
}
