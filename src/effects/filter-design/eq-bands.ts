import { dbToGain } from '../../core/decibels';
import { biquadDbAt } from './response';
import { type BiquadCoefficients, cornerAt, shapes } from './sections';

export type FilterType = 'lowpass' | 'highpass' | 'bandpass' | 'notch' | 'lowshelf' | 'highshelf' | 'peaking';

/** A band of an equalizer's curve. */
export interface EqBand {
  readonly type: FilterType;
  readonly freq: number;
  readonly gain?: number;
  readonly q?: number;
  /** How many times the section is applied. */
  readonly order?: number;
  readonly enabled?: boolean;
}

const typeNames: readonly [FilterType, RegExp][] = [
  ['lowshelf', /lowshelf|lowshelving|ls$/],
  ['highshelf', /highshelf|highshelving|hs$/],
  ['lowpass', /lowpass|highcut|^lp/],
  ['highpass', /highpass|lowcut|^hp/],
  ['bandpass', /bandpass|^bp/],
  ['notch', /notch|bandreject|bandstop/],
];

/** The filter that a name means, however it is written: "High-Shelf", "LP", "low cut". */
export function normalizeFilterType(name: string): FilterType {
  const plain = name.toLowerCase().replace(/[ _-]/g, '');
  return typeNames.find(([, pattern]) => pattern.test(plain))?.[0] ?? 'peaking';
}

export function designBiquad(
  type: string,
  frequency: number,
  gain: number | undefined,
  q: number | undefined,
  rate: number,
): BiquadCoefficients {
  const usable = Math.min(0.499 * rate, Math.max(1, frequency));
  const corner = cornerAt(rate, usable, Math.max(0.025, q || Math.SQRT1_2));
  const factor = dbToGain(gain || 0);
  switch (type) {
    case 'lowpass':
    case 'highpass':
    case 'bandpass':
    case 'notch':
      return shapes[type](corner);
    case 'lowshelf':
      return shapes.lowShelf(corner, factor);
    case 'highshelf':
      return shapes.highShelf(corner, factor);
    default:
      return shapes.peak(corner, factor);
  }
}

export function eqResponseDb(
  bands: readonly EqBand[],
  frequencies: ArrayLike<number>,
  rate: number,
  offset = 0,
): Float64Array<ArrayBuffer> {
  const parts = bands
    .filter((band) => band.enabled !== false)
    .map(({ type, freq, gain, q, order = 1 }) => ({
      section: designBiquad(type, freq, gain, q, rate),
      times: Math.max(1, Math.round(order)),
    }));
  return Float64Array.from(frequencies, (frequency) =>
    parts.reduce((sum, { section, times }) => sum + times * biquadDbAt(section, frequency, rate), offset),
  );
}

/** The response of one bell or shelf ("peak", "low" or "high") at one frequency. */
export function shelfPeakResponseDb(
  kind: 'peak' | 'low' | 'high',
  center: number,
  gain: number,
  q: number,
  frequency: number,
  rate: number,
): number {
  const shape = kind === 'peak' ? shapes.peak : kind === 'low' ? shapes.lowShelf : shapes.highShelf;
  const corner = cornerAt(rate, Math.min(center, 0.4999 * rate), q);
  return biquadDbAt(shape(corner, dbToGain(gain)), frequency, rate);
}

/** The Q of a bell that is so many octaves wide. */
export function octaveSpacingQ(octaves: number): number {
  const ratio = 2 ** octaves;
  return Math.sqrt(ratio) / (ratio - 1);
}
