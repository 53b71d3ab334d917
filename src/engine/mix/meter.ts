import type { Gains } from './fader';

/** Peaks since they were last read, linear. */
export class Meter {
  left = 0;
  right = 0;

  /** Takes in a signal as it leaves its fader. The left side shows L and Ls, the right one R and Rs, both C and LFE. */
  take(signal: readonly Float64Array[], frames: number, gains: Gains): void {
    for (let c = 0; c < signal.length; c++) {
      const samples = signal[c];
      const gain = c === 1 ? gains.right : gains.left;
      const step = c === 1 ? gains.rightStep : gains.leftStep;
      let peak = 0;
      for (let i = 0; i < frames; i++) peak = Math.max(peak, Math.abs(samples[i] * (gain + step * i)));
      if (c !== 1 && c !== 5 && peak > this.left) this.left = peak;
      if (c !== 0 && c !== 4 && peak > this.right) this.right = peak;
    }
  }

  clear(): void {
    this.left = 0;
    this.right = 0;
  }
}
