/** Both panels look at the newest of the samples that the output sends. */
const correlatedSamples = 4096;

/** How alike two channels are: 1 for the same sound, 0 for unrelated ones, -1 where one is turned over. */
export function phaseCorrelation(a: Float32Array, b: Float32Array): number {
  let products = 0;
  let squaresA = 0;
  let squaresB = 0;
  for (let i = 0; i < a.length; i++) {
    products += a[i] * b[i];
    squaresA += a[i] * a[i];
    squaresB += b[i] * b[i];
  }
  const size = Math.sqrt(squaresA * squaresB);
  return size > 1e-12 ? products / size : 0;
}

export function correlateNewest({ L, R }: { L: Float32Array; R: Float32Array }): number {
  return phaseCorrelation(L.subarray(-correlatedSamples), R.subarray(-correlatedSamples));
}

/** "0.52", "-1.00", and never "-0.00". */
export function correlationNumber(correlation: number): string {
  return correlation.toFixed(2).replace('-0.00', '0.00');
}

/** The same with a sign before every number. */
export function formatCorrelation(correlation: number): string {
  const text = correlationNumber(correlation);
  return text.startsWith('-') ? text : `+${text}`;
}

/** What a correlation means for the sound, after its number. */
export function describeCorrelation(correlation: number): string {
  const meanings = [
    [0.5, 'mostly mono'],
    [0, 'wide stereo'],
    [-0.3, 'very wide, check mono compatibility'],
  ] as const;
  const meaning = meanings.find(([least]) => correlation > least)?.[1] ?? 'out of phase';
  return `${correlationNumber(correlation)}, ${meaning}`;
}
