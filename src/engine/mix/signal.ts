/**
 * The inner loops of mixing. Gains ramp: the sample at `i` is multiplied by `gain + step × i`.
 */

export type Samples = Float32Array | Float64Array;

/** Adds `frames` samples of `from`, beginning at `start`, to `to` at `at`. */
export function addRamped(
  to: Samples,
  at: number,
  from: Samples,
  start: number,
  frames: number,
  gain: number,
  step: number,
): void {
  if (step !== 0) {
    for (let i = 0; i < frames; i++) to[at + i] += from[start + i] * (gain + step * i);
    return;
  }
  // Most audio comes this way. Two samples a turn, since the loop takes as long as the sum.
  if (frames % 2) to[at] += from[start] * gain;
  for (let i = frames % 2; i < frames; i += 2) {
    to[at + i] += from[start + i] * gain;
    to[at + i + 1] += from[start + i + 1] * gain;
  }
}

/** As `addRamped`, also multiplied by `shape`, beginning at `shapeAt`. */
export function addShaped(
  to: Samples,
  at: number,
  from: Samples,
  start: number,
  frames: number,
  gain: number,
  step: number,
  shape: Samples,
  shapeAt: number,
): void {
  for (let i = 0; i < frames; i++) to[at + i] += from[start + i] * (gain + step * i) * shape[shapeAt + i];
}

export function scaleRamped(samples: Samples, frames: number, gain: number, step: number): void {
  for (let i = 0; i < frames; i++) samples[i] *= gain + step * i;
}

/** Moves both sides towards their average, all the way at a share of 1. */
export function foldRamped(left: Samples, right: Samples, frames: number, share: number, step: number): void {
  for (let i = 0; i < frames; i++) {
    const average = (left[i] + right[i]) / 2;
    const now = share + step * i;
    left[i] += (average - left[i]) * now;
    right[i] += (average - right[i]) * now;
  }
}
