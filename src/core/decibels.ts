export function dbToGain(db: number): number {
  return 10 ** (db / 20);
}

/** Minus infinity for silence. */
export function gainToDb(gain: number): number {
  return gain > 0 ? 20 * Math.log10(gain) : Number.NEGATIVE_INFINITY;
}

/** "+1.5 dB", "0.0 dB", "-3.0 dB", or "-∞ dB" for silence. */
export function formatDb(db: number, decimals = 1): string {
  if (!Number.isFinite(db)) return '-∞ dB';
  const rounded = roundReading(db, decimals);
  return `${rounded > 0 ? '+' : ''}${rounded.toFixed(decimals)} dB`;
}

/** Formats a measured value, and infinity as "∞". Empty if there is no value. */
export function formatReading(value: number | null | undefined, decimals = 2): string {
  if (value === null || value === undefined || Number.isNaN(value)) return '';
  if (Number.isFinite(value)) return roundReading(value, decimals).toFixed(decimals);
  return value < 0 ? '-∞' : '∞';
}

/** Rounds a value, and never to -0. */
function roundReading(value: number, decimals: number): number {
  return Number(value.toFixed(decimals)) || 0;
}
