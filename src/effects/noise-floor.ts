import { clamp, roundTo } from '../core/numbers';
import { curveGainAt } from './filter-design';
import type { CurvePoint } from './params';

/** The range of levels of a noise floor, in dB. */
export const noiseFloorRange = [-140, 0] as const;

/** The pre-roll of effects that estimate the noise floor from the audio. Lower: loud noise stays at the beginning. */
export const noisePreRoll = (_values: unknown, rate: number) => 2 * rate;

const semitone = 2 ** (1 / 12);

/**
 * Converts one channel of a noise print to a curve: a few points for low frequencies, then `count` evenly spaced ones.
 */
export function noiseFloorCurve(
  powers: Float32Array,
  fftSize: number,
  rate: number,
  count = 20,
): CurvePoint[] {
  const levelBetween = (low: number, high: number) => {
    const first = Math.max(1, Math.floor((low * fftSize) / rate));
    const last = Math.min(powers.length - 1, Math.max(first, Math.ceil((high * fftSize) / rate)));
    const band = powers.subarray(first, last + 1);
    const mean = band.reduce((sum, power) => sum + power, 0) / band.length;
    return roundTo(clamp(10 * Math.log10(mean + 1e-30), ...noiseFloorRange), 1);
  };
  const highest = rate / 2;
  const even = highest / 12;
  const centers = [
    ...[200, 500, 1000].filter((frequency) => frequency < 0.8 * even),
    ...Array.from({ length: count }, (_, i) => even + ((highest - even) * i) / (count - 1)),
  ];
  return [
    { f: 1, g: levelBetween(20, centers[0] / semitone) },
    ...centers.map((center) => ({
      f: roundTo(center, 1),
      g: levelBetween(center / semitone, Math.min(highest, center * semitone)),
    })),
  ];
}

/**
 * Interpolates the curve at a frequency: linearly from its first point, at 1 Hz, to the second, and then over log
 * frequency.
 */
export function noiseFloorAt(curve: readonly CurvePoint[], frequency: number): number {
  if (curve.length === 0) return noiseFloorRange[0];
  const inFirst = curve.length > 1 && curve[0].f <= 1 && frequency <= curve[1].f;
  return curveGainAt(curve, frequency, !inFirst);
}
