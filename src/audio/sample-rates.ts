/** The suggestions of fields for sample rates. */
export const commonSampleRates: readonly number[] = [
  8000, 11025, 16000, 22050, 24000, 32000, 44100, 48000, 88200, 96000, 176400, 192000,
];

export const sampleRateLimits = { min: 1000, max: 384000 };

/** Validates a sample rate. Returns an error message, or an empty string. */
export function checkSampleRate(rate: number): string {
  const { min, max } = sampleRateLimits;
  return rate >= min && rate <= max ? '' : `Enter a sample rate between ${min} and ${max} Hz.`;
}
