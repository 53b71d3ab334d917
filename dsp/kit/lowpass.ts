import { setFloat } from './floats';
import { allocateFloats } from './memory';

/**
 * The impulse response of a linear-phase low-pass, a sinc with a Kaiser window, at any point in time. Frequencies are
 * in cycles per sample. `pass` and `stop` are the edges of the transition band: the narrower, the longer the response.
 * `attenuation` is that of the stop band, in dB.
 */
export class Lowpass {
  /** The response is 0 this many samples before and after its middle. */
  readonly halfWidth: f64;
  private width: f64;
  private shape: f64;
  private peak: f64;

  constructor(pass: f64, stop: f64, attenuation: f64) {
    this.halfWidth = (attenuation - 7.95) / (14.36 * (stop - pass)) / 2;
    this.width = pass + stop;
    this.shape = 0.1102 * (attenuation - 8.7);
    this.peak = bessel(this.shape);
  }

  at(time: f64): f64 {
    const part = time / this.halfWidth;
    if (part * part >= 1) return 0;
    const angle = Math.PI * this.width * time;
    const ideal = angle == 0 ? 1 : Math.sin(angle) / angle;
    return (this.width * ideal * bessel(this.shape * Math.sqrt(1 - part * part))) / this.peak;
  }
}

/**
 * A low-pass for interpolation. Its transition band is centred on half the sample rate, and as narrow as the half-width
 * allows.
 */
export function interpolationLowpass(halfWidth: i32, attenuation: f64): Lowpass {
  const halfTransition = (attenuation - 7.95) / (57.44 * halfWidth);
  return new Lowpass(0.5 - halfTransition, 0.5 + halfTransition, attenuation);
}

/**
 * The right half of its impulse response as a table, with `pointsPerSample` floats for each sample, padded with zeros.
 */
export function interpolationTable(halfWidth: i32, attenuation: f64, pointsPerSample: i32): usize {
  const lowpass = interpolationLowpass(halfWidth, attenuation);
  const table = allocateFloats(halfWidth * pointsPerSample + 2);
  for (let i = 0; i < halfWidth * pointsPerSample; i++)
    setFloat(table, i, <f32>lowpass.at(<f64>i / pointsPerSample));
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
