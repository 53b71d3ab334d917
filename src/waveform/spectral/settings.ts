import { clamp } from '../../core/numbers';
import type { PrefDefaults } from '../../core/pref-defaults';
import type { Prefs } from '../../core/prefs';
import { spectralColorMaps } from './color-maps';

export type SpectralSettings = PrefDefaults['spectralSettings'];

export const spectralFftSizes = [256, 512, 1024, 2048, 4096, 8192];
export const spectralWindows = ['Hann', 'Hamming', 'Blackman', 'Blackman-Harris', 'Rectangular'];
export const spectralFloorChoices = [-60, -80, -100, -120, -140];
export const spectralCeilingChoices = [0, -10, -20, -30];

export const minShare = 0.15;
export const maxShare = 0.85;
export const defaultShare = 0.55;

/** Returns the settings of the spectral display. Invalid values are replaced by defaults or clamped. */
export function getSpectralSettings(prefs: Prefs): SpectralSettings {
  const settings = prefs.get('spectralSettings');
  return {
    ...settings,
    fft: spectralFftSizes.includes(settings.fft) ? settings.fft : 2048,
    window: settings.window in spectralWindows ? settings.window : 3,
    map: Object.hasOwn(spectralColorMaps, settings.map) ? settings.map : 'ember',
    maxDb: Math.max(settings.maxDb, settings.minDb + 10),
    share: clampShare(settings.share),
    brushSize: clampBrushSize(settings.brushSize),
    brushOpacity: clampBrushOpacity(settings.brushOpacity),
  };
}

export function setSpectralSettings(prefs: Prefs, change: Partial<SpectralSettings>): void {
  prefs.set('spectralSettings', { ...prefs.get('spectralSettings'), ...change });
}

/** Clamps the height of the display, as a fraction of the view. */
export function clampShare(share: number): number {
  return clamp(share, minShare, maxShare);
}

/** Clamps the diameter of the brush, in layout pixels. */
export function clampBrushSize(size: number): number {
  return clamp(size, 4, 200);
}

export function clampBrushOpacity(opacity: number): number {
  return clamp(opacity, 0.05, 1);
}
