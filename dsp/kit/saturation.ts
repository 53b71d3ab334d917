import { floatAt, setFloat } from './floats';

/**
 * Soft clipping, as by tape and tubes. Antiderivative antialiasing (J. Parker et al.) averages the curve between
 * successive samples. It delays the sound by half a sample, and attenuates the highs a little.
 */
export class Saturation {
  private last: f32 = 0;

  clear(): void {
    this.last = 0;
  }

  /** Without a `bias`, the output stays below 1 / `drive`. A `bias` makes the curve asymmetric. */
  apply(samples: usize, count: i32, drive: f32, bias: f32): void {
    const square = drive * drive;
    const biasTerm: f32 = 1 + square * bias * bias;
    const biasRoot = Mathf.sqrt(biasTerm);
    const offset = bias / biasRoot;
    // The gain for soft samples is 1.
    const scale = biasTerm * biasRoot;
    let before = this.last + bias;
    let beforeRoot = Mathf.sqrt(1 + square * before * before);
    for (let i = 0; i < count; i++) {
      const sample = floatAt(samples, i);
      const now = sample + bias;
      const root = Mathf.sqrt(1 + square * now * now);
      setFloat(samples, i, scale * ((before + now) / (beforeRoot + root) - offset));
      before = now;
      beforeRoot = root;
      this.last = sample;
    }
  }
}
