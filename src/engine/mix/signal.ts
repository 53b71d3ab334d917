/**
 * The inner loops of mixing. Gains ramp: the sample at `i` is multiplied by `gain + step × i`.
 */

/** Adds `frames` samples of `from`, beginning at `start`, to `to` at `at`. */
export function addRamped(
  to: Float32Array,
  at: number,
  from: Float32Array,
  start: number,
  frames: number,
  gain: number,
  step: number,
): void {
  if (step === 0) {
    for (let i = 0; i < frames; i++) to[at + i] += from[start + i] * gain;
    return;
  }
  for (let i = 0; i < frames; i++) to[at + i] += from[start + i] * (gain + step * i);
}

/** Adds `from` to `to` and returns the largest level that it added. A meter of its own would cost a pass. */
export function addMetered(
  to: Float32Array,
  from: Float32Array,
  frames: number,
  gain: number,
  step: number,
): number {
  let peak = 0;
  for (let i = 0; i < frames; i++) {
    const value = from[i] * (gain + step * i);
    to[i] += value;
    const level = Math.abs(value);
    if (level > peak) peak = level;
  }
  return peak;
}

/** As `addRamped`, also multiplied by `shape`, beginning at `shapeAt`. */
export function addShaped(
  to: Float32Array,
  at: number,
  from: Float32Array,
  start: number,
  frames: number,
  gain: number,
  step: number,
  shape: Float32Array,
  shapeAt: number,
): void {
  for (let i = 0; i < frames; i++) to[at + i] += from[start + i] * (gain + step * i) * shape[shapeAt + i];
}

export function scaleRamped(samples: Float32Array, frames: number, gain: number, step: number): void {
  for (let i = 0; i < frames; i++) samples[i] *= gain + step * i;
}

/** Replaces both sides by their average. */
export function foldToMono(left: Float32Array, right: Float32Array, frames: number): void {
  for (let i = 0; i < frames; i++) left[i] = right[i] = (left[i] + right[i]) / 2;
}
