import type { PrefDefaults } from '../../core/pref-defaults';
import type { Prefs } from '../../core/prefs';

export type FrequencyAnalysisSettings = PrefDefaults['frequencyAnalysis'];

export const analysisFftSizes = [1024, 2048, 4096, 8192, 16384];
/** By the numbers that the DSP module gives them. */
export const analysisWindows = ['Hann', 'Hamming', 'Blackman', 'Blackman-Harris', 'Rectangular'];
export const analysisDisplayModes = { lines: 'Lines', area: 'Area', bars: 'Bars' };
export const analysisChannels = { both: 'Left and Right', left: 'Left', right: 'Right', mid: 'Mid (L+R)' };

/** How spectra are made and shown. What the panel does not offer is as if it were not set. */
export function readFrequencySettings(prefs: Prefs): FrequencyAnalysisSettings {
  const settings = prefs.get('frequencyAnalysis');
  return {
    ...settings,
    fft: analysisFftSizes.includes(settings.fft) ? settings.fft : 4096,
    window: Object.hasOwn(analysisWindows, settings.window) ? settings.window : 0,
    channel: Object.hasOwn(analysisChannels, settings.channel) ? settings.channel : 'both',
    display: Object.hasOwn(analysisDisplayModes, settings.display) ? settings.display : 'lines',
  };
}
