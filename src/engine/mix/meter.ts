import type { Gains } from './fader';
import { peakRamped } from './signal';

/** Peaks since they were last read, linear. */
export class Meter {
  left = 0;
  right = 0;

  /** Takes in a signal as it leaves its fader. The left side shows L and Ls, the right one R and Rs, both C and LFE. */
  take(signal: readonly Float64Array[], frames: number, gains: Gains): void {
    for (let c = 0; c < signal.length; c++) {
      const peak =
        c === 1
          ? peakRamped(signal[c], frames, gains.right, gains.rightStep)
          : peakRamped(signal[c], frames, gains.left, gains.leftStep);
      if (c !== 1 && c !== 5 && peak > this.left) this.left = peak;
      if (c !== 0 && c !== 4 && peak > this.right) this.right = peak;
    }
  }

  clear(): void {
    this.left = 0;
    this.right = 0;
  }
}
