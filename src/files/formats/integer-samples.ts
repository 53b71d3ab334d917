/** The steps of a 16-bit sample below 0; there is one less above. */
const steps = 32768;

/**
 * Gives decoded 16-bit audio the values that it was made of. Some browsers let the highest sample reach 1 and
 * stretch all that are above 0 to match, so that a lossless file would be saved with other samples than it had.
 */
export function restoreIntegerSamples(channels: readonly Float32Array[]): void {
  for (const samples of channels) {
    if (!isStretched(samples)) continue;
    for (let i = 0; i < samples.length; i++) {
      // Times `steps` below 0 and one less above. Asking for the sign would take five times as long.
      const step = samples[i] * (steps - 0.5) - Math.abs(samples[i]) / 2;
      samples[i] = Math.floor(step + 0.5) / steps;
    }
  }
}

/** Near the top a stretched sample may pass for the next step. There only 1 gives it away. */
function isStretched(samples: Float32Array): boolean {
  const telling = samples.find((sample) => sample === 1 || (sample > 0 && sample < 0.99));
  return telling === 1 || !Number.isInteger((telling ?? 0) * steps);
}
