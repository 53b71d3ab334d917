import type { Prefs } from '../../core/prefs';
import { isRecord } from '../../core/setting-validators';
import { type ControlRange, coerceToRange } from '../../core/ui/controls/control-range';

/** The settings of Match Loudness. */
export interface MatchLoudnessSettings {
  /** The standard that target and peak come from, or "custom". */
  readonly preset: string;
  /** LUFS. */
  readonly target: number;
  /** The accepted deviation from the target, in LU. */
  readonly tolerance: number;
  /** The highest true peak, in dBTP. */
  readonly peak: number;
  /** Whether to limit peaks that the gain would raise above `peak`. */
  readonly limit: boolean;
  readonly lookMs: number;
  readonly releaseMs: number;
  /** Whether to export copies instead of changing the open files. */
  readonly export: boolean;
}

export const matchLoudnessStandards: readonly {
  readonly id: string;
  readonly label: string;
  readonly target?: number;
  readonly peak?: number;
}[] = [
  { id: 'ebu', label: 'EBU R128 (-23 LUFS)', target: -23, peak: -1 },
  { id: 'itu', label: 'ITU-R BS.1770-4 (-24 LUFS)', target: -24, peak: -2 },
  { id: 'atsc', label: 'ATSC A/85 (-24 LKFS)', target: -24, peak: -2 },
  { id: 'podcast', label: 'Podcast (-16 LUFS)', target: -16, peak: -1 },
  { id: 'streaming', label: 'Streaming (-14 LUFS)', target: -14, peak: -1 },
  { id: 'custom', label: 'Custom' },
];

const defaults: MatchLoudnessSettings = {
  preset: 'ebu',
  target: -23,
  tolerance: 0.5,
  peak: -1,
  limit: true,
  lookMs: 12,
  releaseMs: 200,
  export: false,
};

export type MatchLoudnessNumber = 'target' | 'tolerance' | 'peak' | 'lookMs' | 'releaseMs';

export const matchLoudnessRanges: Readonly<
  Record<MatchLoudnessNumber, Required<Pick<ControlRange, 'min' | 'max' | 'step'>>>
> = {
  target: { min: -60, max: 0, step: 0.1 },
  tolerance: { min: 0, max: 5, step: 0.1 },
  peak: { min: -20, max: 0, step: 0.1 },
  lookMs: { min: 1, max: 50, step: 1 },
  releaseMs: { min: 10, max: 2000, step: 10 },
};

/** Validates the stored settings. Missing and invalid values are replaced by defaults. */
export function readMatchLoudnessSettings(stored: unknown): MatchLoudnessSettings {
  if (!isRecord(stored)) return defaults;
  const number = (name: MatchLoudnessNumber) => {
    const value = stored[name];
    return typeof value === 'number' && Number.isFinite(value)
      ? coerceToRange(matchLoudnessRanges[name], value)
      : defaults[name];
  };
  const flag = (name: 'limit' | 'export') => {
    const value = stored[name];
    return typeof value === 'boolean' ? value : defaults[name];
  };
  return {
    preset: matchLoudnessStandards.find(({ id }) => id === stored.preset)?.id ?? defaults.preset,
    target: number('target'),
    tolerance: number('tolerance'),
    peak: number('peak'),
    limit: flag('limit'),
    lookMs: number('lookMs'),
    releaseMs: number('releaseMs'),
    export: flag('export'),
  };
}

export function changeMatchLoudness(prefs: Prefs, changes: Partial<MatchLoudnessSettings>): void {
  const settings = readMatchLoudnessSettings(prefs.get('matchLoudness'));
  prefs.set('matchLoudness', { ...settings, ...changes });
}
