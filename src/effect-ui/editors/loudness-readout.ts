import { gainToDb } from '../../core/decibels';
import { twoDigits } from '../../core/numbers';
import { type loudnessMeter, loudnessStandards } from '../../effects/catalogue/loudness-meter';

export type LoudnessValues = typeof loudnessMeter.defaults;

/** What the Loudness Meter tells while it measures. Levels are minus infinity where there is nothing to tell. */
export interface LoudnessReadout {
  /** LUFS. */
  readonly momentary: number;
  readonly shortTerm: number;
  /** Since the measurement started. */
  readonly integrated: number;
  /** LU. */
  readonly range: number;
  readonly truePeakDb: number;
  readonly maxMomentary: number;
  readonly maxShortTerm: number;
  readonly seconds: number;
  readonly inputDb: number;
}

/** Null for a readout that is none of the meter's. */
export function parseLoudnessReadout(readout: ArrayLike<number>): LoudnessReadout | null {
  if (readout.length < 9) return null;
  const peakDb = (left: number) => gainToDb(Math.max(readout[left] || 0, readout[left + 1] || 0));
  return {
    momentary: readout[0],
    shortTerm: readout[1],
    integrated: readout[2],
    range: readout[3],
    truePeakDb: peakDb(4),
    maxMomentary: readout[6],
    maxShortTerm: readout[7],
    seconds: readout[8],
    inputDb: peakDb(9),
  };
}

/** The last standard leaves target and ceiling to the user. */
export const customStandardIndex = loudnessStandards.length - 1;

/** The standard whose target and ceiling these are. */
export function findLoudnessStandard({
  target,
  peakCeiling,
}: Pick<LoudnessValues, 'target' | 'peakCeiling'>): number {
  const index = loudnessStandards.findIndex(
    (standard) => standard.target === target && standard.peakCeiling === peakCeiling,
  );
  return index < 0 ? customStandardIndex : index;
}

/** The loudness at both ends of the meters. */
export function loudnessScaleRange({ scale, target }: LoudnessValues): readonly [low: number, high: number] {
  const [below, above] = scale === 1 ? [36, 18] : [18, 9];
  return [target - below, target + above];
}

function isRelative({ units }: LoudnessValues): boolean {
  return units === 1;
}

export function formatMeterValue(value: number, decimals = 1): string {
  return Number.isFinite(value) ? value.toFixed(decimals) : '-∞';
}

/** A loudness, or how far it is from the target. */
export function formatLoudnessValue(value: number, values: LoudnessValues): string {
  if (!isRelative(values)) return formatMeterValue(value);
  if (!Number.isFinite(value)) return '--';
  const distance = value - values.target;
  return `${distance > 0 ? '+' : ''}${distance.toFixed(1)}`;
}

export function loudnessUnitLabel(values: LoudnessValues): string {
  return isRelative(values) ? 'LU' : 'LUFS';
}

/** How lines of rulers and graphs read. */
export function formatLoudnessTick(level: number, values: LoudnessValues): string {
  return `${Math.round(isRelative(values) ? level - values.target : level)}`;
}

/** "1:05" */
export function formatMeasuredTime(seconds: number): string {
  const whole = Math.floor(seconds);
  return `${Math.floor(whole / 60)}:${twoDigits(whole % 60)}`;
}
