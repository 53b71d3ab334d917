import { floatAt, setFloat } from './floats';

/**
 * Presses loud samples together as tape and tubes do, and leaves soft ones as they are. Each result is the mean over
 * the way from one sample to the next, which keeps overtones that the rate cannot hold from coming back as wrong
 * tones (after J. Parker and others). It comes half a sample late, and highs lose a little.
 */
export class Saturation {
  private last: f32 = 0;

  clear(): void {
    this.last = 0;
  }

  /** Nothing gets louder than 1 / `drive`. A `bias` other than 0 treats the two half-waves differently. */
  apply(samples: usize, count: i32, drive: f32, bias: f32): void {
    const square = drive * drive;
    const rest: f32 = 1 + square * bias * bias;
    const restRoot = Mathf.sqrt(rest);
    const offset = bias / restRoot;
    // Soft samples keep their level.
    const scale = rest * restRoot;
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
