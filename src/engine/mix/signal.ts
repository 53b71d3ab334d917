/**
 * The inner loops of mixing. Gains ramp: the sample at `i` is multiplied by `gain + step × i`.
 */

export type Samples = Float32Array | Float64Array;

/** Adds `frames` samples of `from`, beginning at `start`, to `to` at `at`. */
export function addSamples(
  to: Float64Array,
  at: number,
  from: Float32Array,
  start: number,
  frames: number,
  gain: number,
  step: number,
): void {
  // The hot loop of the mixer. `| 0` here spares a conversion per sample where places come from a Float64Array.
  at |= 0;
  start |= 0;
  frames |= 0;
  // Unrolled by four, since the overhead of the loop costs more than an addition.
  const rest = frames % 4;
  for (let i = 0; i < rest; i++) to[at + i] += from[start + i] * (gain + step * i);
  if (step === 0) {
    for (let i = rest; i < frames; i += 4) {
      to[at + i] += from[start + i] * gain;
      to[at + i + 1] += from[start + i + 1] * gain;
      to[at + i + 2] += from[start + i + 2] * gain;
      to[at + i + 3] += from[start + i + 3] * gain;
    }
    return;
  }
  for (let i = rest; i < frames; i += 4) {
    to[at + i] += from[start + i] * (gain + step * i);
    to[at + i + 1] += from[start + i + 1] * (gain + step * (i + 1));
    to[at + i + 2] += from[start + i + 2] * (gain + step * (i + 2));
    to[at + i + 3] += from[start + i + 3] * (gain + step * (i + 3));
  }
}

/**
 * Adds to a 64-bit signal like `addSamples`. A function of its own, since loops are faster when they only ever get one
 * type of array.
 */
export function addSignal(
  to: Float64Array,
  from: Float64Array,
  frames: number,
  gain: number,
  step: number,
): void {
  const rest = frames % 4;
  for (let i = 0; i < rest; i++) to[i] += from[i] * (gain + step * i);
  for (let i = rest; i < frames; i += 4) {
    to[i] += from[i] * (gain + step * i);
    to[i + 1] += from[i + 1] * (gain + step * (i + 1));
    to[i + 2] += from[i + 2] * (gain + step * (i + 2));
    to[i + 3] += from[i + 3] * (gain + step * (i + 3));
  }
}

/** Converts a signal to 32 bits for the effects, written from `at` on. */
export function roundSamples(to: Float32Array, at: number, from: Float64Array, frames: number): void {
  const rest = frames % 4;
  for (let i = 0; i < rest; i++) to[at + i] = from[i];
  for (let i = rest; i < frames; i += 4) {
    to[at + i] = from[i];
    to[at + i + 1] = from[i + 1];
    to[at + i + 2] = from[i + 2];
    to[at + i + 3] = from[i + 3];
  }
}

/** Converts the effects' samples from `at` on back to a 64-bit signal. */
export function widenSamples(to: Float64Array, from: Float32Array, at: number, frames: number): void {
  const rest = frames % 4;
  for (let i = 0; i < rest; i++) to[i] = from[at + i];
  for (let i = rest; i < frames; i += 4) {
    to[i] = from[at + i];
    to[i + 1] = from[at + i + 1];
    to[i + 2] = from[at + i + 2];
    to[i + 3] = from[at + i + 3];
  }
}

/** As `addSamples`, also multiplied by `fades`, beginning at `fadesAt`. */
export function addFadedSamples(
  to: Float64Array,
  at: number,
  from: Float32Array,
  start: number,
  frames: number,
  gain: number,
  step: number,
  fades: Float64Array,
  fadesAt: number,
): void {
  for (let i = 0; i < frames; i++) to[at + i] += from[start + i] * (gain + step * i) * fades[fadesAt + i];
}

export function applyGain(samples: Samples, frames: number, gain: number, step: number): void {
  for (let i = 0; i < frames; i++) samples[i] *= gain + step * i;
}

/** Narrows the stereo image: an `amount` of 1 gives mono. */
export function narrowStereo(
  left: Samples,
  right: Samples,
  frames: number,
  amount: number,
  step: number,
): void {
  for (let i = 0; i < frames; i++) {
    const average = (left[i] + right[i]) / 2;
    const current = amount + step * i;
    left[i] += (average - left[i]) * current;
    right[i] += (average - right[i]) * current;
  }
}

/** The absolute peak. Unrolled by four and with plain comparisons, it takes less than half the time of `Math.max`. */
export function peakOf(samples: Float64Array, frames: number, gain: number, step: number): number {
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
