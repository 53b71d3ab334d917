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
      const peak = peakOf(samples, frames, gain, step);
      if (c !== 1 && c !== 5 && peak > this.left) this.left = peak;
      if (c !== 0 && c !== 4 && peak > this.right) this.right = peak;
    }
  }

  clear(): void {
    this.left = 0;
    this.right = 0;
  }
}

/** Four samples a turn and plain comparisons take less than half the time of `Math.max`. */
function peakOf(samples: Float64Array, frames: number, gain: number, step: number): number {
  const rest = frames % 4;
  let peak = 0;
  for (let i = 0; i < rest; i++) peak = Math.max(peak, Math.abs(samples[i] * (gain + step * i)));
  for (let i = rest; i < frames; i += 4) {
    const first = Math.abs(samples[i] * (gain + step * i));
    const second = Math.abs(samples[i + 1] * (gain + step * (i + 1)));
    const third = Math.abs(samples[i + 2] * (gain + step * (i + 2)));
    const fourth = Math.abs(samples[i + 3] * (gain + step * (i + 3)));
    if (first > peak) peak = first;
    if (second > peak) peak = second;
    if (third > peak) peak = third;
    if (fourth > peak) peak = fourth;
  }
  return peak;
}
