export function clamp(value: number, min = Number.NEGATIVE_INFINITY, max = Number.POSITIVE_INFINITY): number {
  return Math.min(max, Math.max(min, value));
}

export function roundTo(value: number, decimals: number): number {
  const scale = 10 ** decimals;
  // Adding 0 turns -0 into 0.
  return Math.round(value * scale) / scale + 0;
}

/** The modulo operation, with a result from 0 to `length` for negative values, too. */
export function modulo(value: number, length: number): number {
  return ((value % length) + length) % length;
}

/** 7 as "07". */
export function twoDigits(value: number | string): string {
  return String(value).padStart(2, '0');
}
