/** The number of newest output samples that are correlated. */
const correlatedSamples = 4096;

/**
 * The normalized correlation of two channels: 1 for the same signal, 0 for unrelated ones, -1 for opposite polarity.
 */
export function phaseCorrelation(a: Float32Array, b: Float32Array): number {
  let dotProduct = 0;
  let energyA = 0;
  let energyB = 0;
  for (let i = 0; i < a.length; i++) {
    dotProduct += a[i] * b[i];
    energyA += a[i] * a[i];
    energyB += b[i] * b[i];
  }
  const norm = Math.sqrt(energyA * energyB);
  return norm > 1e-12 ? dotProduct / norm : 0;
}

export function correlateNewest({ L, R }: { L: Float32Array; R: Float32Array }): number {
  return phaseCorrelation(L.subarray(-correlatedSamples), R.subarray(-correlatedSamples));
}

/** "0.52", "-1.00", and never "-0.00". */
export function formatCorrelation(correlation: number): string {
  return correlation.toFixed(2).replace('-0.00', '0.00');
}

/** Formats a correlation with a sign, such as "+0.52". */
export function formatSignedCorrelation(correlation: number): string {
  const text = formatCorrelation(correlation);
  return text.startsWith('-') ? text : `+${text}`;
}

/** Returns a correlation and its meaning, such as "0.52, mostly mono". */
export function describeCorrelation(correlation: number): string {
  const meanings = [
    [0.5, 'mostly mono'],
    [0, 'wide stereo'],
    [-0.3, 'very wide, check mono compatibility'],
  ] as const;
  const meaning = meanings.find(([min]) => correlation > min)?.[1] ?? 'out of phase';
  return `${formatCorrelation(correlation)}, ${meaning}`;
}
