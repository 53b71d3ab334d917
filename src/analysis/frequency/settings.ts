import type { PrefDefaults } from '../../core/pref-defaults';
import type { Prefs } from '../../core/prefs';

export type FrequencyAnalysisSettings = PrefDefaults['frequencyAnalysis'];

export const analysisFftSizes = [1024, 2048, 4096, 8192, 16384];
/** The index is the number of the window in the DSP module. */
export const analysisWindows = ['Hann', 'Hamming', 'Blackman', 'Blackman-Harris', 'Rectangular'];
export const analysisDisplayModes = { lines: 'Lines', area: 'Area', bars: 'Bars' };
export const analysisChannels = { both: 'Left and Right', left: 'Left', right: 'Right', mid: 'Mid (L+R)' };

/** Reads the stored settings. Values that the panel doesn't offer are replaced by defaults. */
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
