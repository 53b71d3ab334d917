import { floatAt, setFloat } from '../kit/floats';
import { Lowpass } from '../kit/lowpass';
import { allocateFloats } from '../kit/memory';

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
    const half = (attenuation - 7.95) / (57.44 * reach);
    const filter = new Lowpass(0.5 - half, 0.5 + half, attenuation);
    this.table = allocateFloats(reach * finer + 2);
    for (let i = 0; i < reach * finer; i++) setFloat(this.table, i, <f32>filter.at(<f64>i / finer));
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
