import { floatAt } from '../kit/floats';
import { interpolationTable } from '../kit/lowpass';

/** The resolution of the kernel table: points per sample. */
const pointsPerSample: i32 = 512;

/** Reads a channel at fractional positions by a windowed sinc, at a variable speed. */
export class Interpolator {
  private table: usize;

  /** Uses `halfWidth` samples on each side, and attenuates aliases by `attenuation` dB. */
  constructor(
    private samples: usize,
    private length: i32,
    private halfWidth: i32,
    attenuation: f64,
  ) {
    this.table = interpolationTable(halfWidth, attenuation, pointsPerSample);
  }

  /** Returns the sample at a position. Above a speed of 1, it removes the frequencies that would alias. */
  at(position: f64, speed: f64): f32 {
    const scale = 1 / Math.max(1, speed);
    const halfWidth = <f64>this.halfWidth / scale;
    const first = max(0, <i32>Math.ceil(position - halfWidth));
    const last = min(this.length - 1, <i32>Math.floor(position + halfWidth));
    const step = <f32>(scale * pointsPerSample);
    const start = <f32>((<f64>first - position) * scale * pointsPerSample);
    let sum: f32 = 0;
    for (let i = first; i <= last; i++) {
      const at = abs(start + <f32>(i - first) * step);
      const whole = <i32>at;
      const low = floatAt(this.table, whole);
      const weight = low + (floatAt(this.table, whole + 1) - low) * (at - <f32>whole);
      sum += floatAt(this.samples, i) * weight;
    }
    return sum * <f32>scale;
  }
}
