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

/** How the spectral display looks and paints. What no dialog offers is as if it were not set. */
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

/** The part of the view's height that the display may take. */
export function clampShare(share: number): number {
  return clamp(share, minShare, maxShare);
}

/** The diameter that a stroke may have, in layout pixels. */
export function clampBrushSize(size: number): number {
  return clamp(size, 4, 200);
}

export function clampBrushOpacity(opacity: number): number {
  return clamp(opacity, 0.05, 1);
}
