import { gainToDb } from '../../core/decibels';
import { twoDigits } from '../../core/numbers';
import { type loudnessMeter, loudnessStandards } from '../../effects/catalogue/loudness-meter';

export type LoudnessValues = typeof loudnessMeter.defaults;

/** A readout of the Loudness Meter. Levels are minus infinity if there is no value. */
export interface LoudnessReadout {
  /** In LUFS, like `shortTerm` and `integrated`. */
  readonly momentary: number;
  readonly shortTerm: number;
  /** Since the measurement started. */
  readonly integrated: number;
  /** In LU. */
  readonly range: number;
  readonly truePeakDb: number;
  readonly maxMomentary: number;
  readonly maxShortTerm: number;
  readonly seconds: number;
  readonly inputDb: number;
}

/** Parses the readout of the kernel. Returns null if it is not from this meter. */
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

/** The last option, with which the user sets target and ceiling. */
export const customStandardIndex = loudnessStandards.length - 1;

/** Finds the standard with this target and ceiling. */
export function findLoudnessStandard({
  target,
  peakCeiling,
}: Pick<LoudnessValues, 'target' | 'peakCeiling'>): number {
  const index = loudnessStandards.findIndex(
    (standard) => standard.target === target && standard.peakCeiling === peakCeiling,
  );
  return index < 0 ? customStandardIndex : index;
}

/** The range of the meters in LUFS. */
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

/** Formats a loudness in LUFS, or relative to the target. */
export function formatLoudnessValue(value: number, values: LoudnessValues): string {
  if (!isRelative(values)) return formatMeterValue(value);
  if (!Number.isFinite(value)) return '--';
  const distance = value - values.target;
  return `${distance > 0 ? '+' : ''}${distance.toFixed(1)}`;
}

export function loudnessUnitLabel(values: LoudnessValues): string {
  return isRelative(values) ? 'LU' : 'LUFS';
}

/** Formats the loudness at a grid line. */
export function formatLoudnessTick(level: number, values: LoudnessValues): string {
  return `${Math.round(isRelative(values) ? level - values.target : level)}`;
}

/** "1:05" */
export function formatMeasuredTime(seconds: number): string {
  const whole = Math.floor(seconds);
  return `${Math.floor(whole / 60)}:${twoDigits(whole % 60)}`;
}
