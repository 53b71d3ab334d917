import { dbToGain } from '../../core/decibels';
import { biquadDbAt } from './response';
import { cornerAt, shapes } from './sections';

/** The response in dB of one bell ("peak") or shelf ("low" or "high") at a frequency. */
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

/** The Q factor of a bell for a bandwidth in octaves. */
export function octaveSpacingQ(octaves: number): number {
  const ratio = 2 ** octaves;
  return Math.sqrt(ratio) / (ratio - 1);
}
