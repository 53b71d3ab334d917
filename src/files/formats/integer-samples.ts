/** The number of negative 16-bit values. There is one less above 0. */
const steps = 32768;

/**
 * Restores the exact values of decoded 16-bit audio. Some browsers scale positive samples by 32768 / 32767, so that a
 * lossless file would be saved with other samples.
 */
export function restoreIntegerSamples(channels: readonly Float32Array[]): void {
  for (const samples of channels) {
    if (!isRescaled(samples)) continue;
    for (let i = 0; i < samples.length; i++) {
      // Scales by `steps` below 0 and `steps - 1` above, without a branch, which is five times as fast.
      const step = samples[i] * (steps - 0.5) - Math.abs(samples[i]) / 2;
      samples[i] = Math.floor(step + 0.5) / steps;
    }
  }
}

/**
 * Near full scale, a scaled sample is almost equal to the next integer, so only a value of exactly 1 proves the scaling
 * there.
 */
function isRescaled(samples: Float32Array): boolean {
  const indicator = samples.find((sample) => sample === 1 || (sample > 0 && sample < 0.99));
  return indicator === 1 || !Number.isInteger((indicator ?? 0) * steps);
}
