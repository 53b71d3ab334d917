import { floatAt } from '../kit/floats';
import { interpolationTable } from '../kit/lowpass';

/** The resolution of the kernel table: points per sample. */
const pointsPerSample: i32 = 512;

/** Reads a channel at fractional positions by a windowed sinc, at a variable speed. */
export class Interpolator {
  private table: usize;

  /** Uses `reach` samples on each side, and attenuates aliases by `attenuation` dB. */
  constructor(
    private samples: usize,
    private length: i32,
    private reach: i32,
    attenuation: f64,
  ) {
    this.table = interpolationTable(reach, attenuation, pointsPerSample);
  }

  /** Returns the sample at a position. Above a speed of 1, it removes the frequencies that would alias. */
  at(place: f64, speed: f64): f32 {
    const scale = 1 / Math.max(1, speed);
    const reach = <f64>this.reach / scale;
    const first = max(0, <i32>Math.ceil(place - reach));
    const last = min(this.length - 1, <i32>Math.floor(place + reach));
    const step = <f32>(scale * pointsPerSample);
    const start = <f32>((<f64>first - place) * scale * pointsPerSample);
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
