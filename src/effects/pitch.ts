import { clamp } from '../core/numbers';
import type { RangePoint } from './params';

/** The frequency ratio of an interval. */
export function pitchRatio(semitones = 0, cents = 0): number {
  return 2 ** ((semitones + cents / 100) / 12);
}

/**
 * The latency of the pitch kernels in frames, a power of two: about 21, 43 or 85 ms at a precision of 0, 1 or 2. The
 * FFT frames of Pitch Shifter are longer.
 */
export function pitchFftSize(precision: number, rate: number): number {
  const exponent = 10 + precision + Math.round(Math.log2(rate / 48000));
  return 2 ** Math.min(15, Math.max(8, exponent));
}

interface BendRange {
  readonly range: number;
  readonly rangeMode: number;
  readonly bpmRange: number;
  readonly tempo: number;
}

/** The range of Pitch Bender in semitones, which can also be given as a change of tempo. */
export function pitchBendRange({ range, rangeMode, bpmRange, tempo }: BendRange): number {
  return rangeMode === 1 ? Math.min(48, 12 * Math.log2((tempo + bpmRange) / tempo)) : range;
}

/** The drawn envelope of Pitch Bender, clamped to its range. */
export function bendPoints(values: BendRange & { readonly envelope: readonly RangePoint[] }): RangePoint[] {
  const maxBend = pitchBendRange(values);
  return values.envelope.map(({ t, v }) => ({ t, v: clamp(v, -maxBend, maxBend) }));
}
