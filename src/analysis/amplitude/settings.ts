import { gainToDb } from '../../core/decibels';
import type { PrefDefaults } from '../../core/pref-defaults';
import type { Prefs } from '../../core/prefs';

export type AmplitudeStatsSettings = PrefDefaults['amplitudeStats'];

export const widestWindowMs = 1000;

/** How RMS levels are taken and shown. A stored value that the panel does not offer is as if it were not set. */
export function readAmplitudeSettings(prefs: Prefs): AmplitudeStatsSettings {
  const { windowMs, ref } = prefs.get('amplitudeStats');
  return { windowMs: fitWindowMs(windowMs), ref: ref === 'sine' ? 'sine' : 'square' };
}

/** A window of whole milliseconds. What is no number gives the usual one. */
export function fitWindowMs(windowMs: number): number {
  return Number.isFinite(windowMs) ? Math.min(widestWindowMs, Math.max(1, Math.round(windowMs))) : 50;
}

/** By how many dB RMS levels read higher where a full-scale sine wave counts as 0 dB. */
export function referenceOffset({ ref }: AmplitudeStatsSettings): number {
  return ref === 'sine' ? gainToDb(Math.SQRT2) : 0;
}
