import type { Gains } from './fader';
import { peakOf } from './signal';
import type { SignalBuffers } from './signal-buffers';

/** A peak meter. Holds linear peaks until it is cleared. */
export class Meter {
  left = 0;
  right = 0;

  /**
   * Measures a signal after the fader. L and Ls count for the left side, R and Rs for the right, C and LFE for both.
   */
  measure(signal: readonly Float64Array[], frames: number, gains: Gains, buffers?: SignalBuffers): void {
    for (let c = 0; c < signal.length; c++) {
      const gain = c === 1 ? gains.right : gains.left;
      const step = c === 1 ? gains.rightStep : gains.leftStep;
      const peak = buffers
        ? buffers.peakOf(signal, c, frames, gain, step)
        : peakOf(signal[c], frames, gain, step);
      if (c !== 1 && c !== 5 && peak > this.left) this.left = peak;
      if (c !== 0 && c !== 4 && peak > this.right) this.right = peak;
    }
  }

  clear(): void {
    this.left = 0;
    this.right = 0;
  }
}
