import { gainToDb } from '../../core/decibels';
import type { PrefDefaults } from '../../core/pref-defaults';
import type { Prefs } from '../../core/prefs';

export type AmplitudeStatsSettings = PrefDefaults['amplitudeStats'];

export const maxWindowMs = 1000;

/** Reads the stored settings. Values that the panel doesn't offer are replaced by defaults. */
export function readAmplitudeSettings(prefs: Prefs): AmplitudeStatsSettings {
  const { windowMs, ref } = prefs.get('amplitudeStats');
  return { windowMs: normalizeWindowMs(windowMs), ref: ref === 'sine' ? 'sine' : 'square' };
}

/** Rounds and clamps the length of the RMS window. Default: 50 ms. */
export function normalizeWindowMs(windowMs: number): number {
  return Number.isFinite(windowMs) ? Math.min(maxWindowMs, Math.max(1, Math.round(windowMs))) : 50;
}

/** The offset of RMS levels in dB: 3 if a full-scale sine wave counts as 0 dB. */
export function referenceOffset({ ref }: AmplitudeStatsSettings): number {
  return ref === 'sine' ? gainToDb(Math.SQRT2) : 0;
}
