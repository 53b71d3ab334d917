import { floatAt } from '../kit/floats';
import { halfRateTable } from '../kit/lowpass';

/** Points of the kernel's table from one sample to the next. */
const finer: i32 = 512;

/** Reads a channel between its samples, at a speed that changes. */
export class Reader {
  private table: usize;

  /** Looks at `reach` samples on either side, and keeps mirrored frequencies out by `attenuation` dB. */
  constructor(
    private samples: usize,
    private length: i32,
    private reach: i32,
    attenuation: f64,
  ) {
    this.table = halfRateTable(reach, attenuation, finer);
  }

  /** The sample at `place`. Above a speed of 1, it takes out what would come back as wrong tones. */
  at(place: f64, speed: f64): f32 {
    const scale = 1 / Math.max(1, speed);
    const reach = <f64>this.reach / scale;
    const first = max(0, <i32>Math.ceil(place - reach));
    const last = min(this.length - 1, <i32>Math.floor(place + reach));
    const step = <f32>(scale * finer);
    const start = <f32>((<f64>first - place) * scale * finer);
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
