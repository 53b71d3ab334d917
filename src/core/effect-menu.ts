import type { App } from './app';
import { groupAlphabetically, type MenuEntry } from './ui/menu-items';

export interface EffectCategory {
  label: string;
  /** Effect ids in menu order; "-" is a separator. */
  effects: readonly string[];
}

/** The categories of effects, in menus and wherever else a user chooses an effect. */
// biome-ignore format: a list stays on as few lines as it fills
export const effectCategories: readonly EffectCategory[] = [
  { label: 'Amplitude and Compression', effects: [
    'amplify', 'channelMixer', 'deesser', 'dynamics', 'dynamicsProcessing', 'fadeEnvelope', 'gainEnvelope',
    'hardLimiter', 'multibandCompressor', 'normalize', 'singleBandCompressor', 'speechVolumeLeveler',
    'tubeCompressor',
  ] },
  { label: 'Delay and Echo', effects: ['analogDelay', 'delay', 'echo'] },
  { label: 'Diagnostics', effects: ['declicker', 'declipper', 'deleteSilence', 'markAudio'] },
  { label: 'Filter and EQ', effects: [
    'fftFilter', 'graphicEq10', 'graphicEq20', 'graphicEq30', 'notchFilter', 'parametricEq',
    'scientificFilter',
  ] },
  { label: 'Modulation', effects: ['chorus', 'chorusFlanger', 'flanger', 'phaser'] },
  { label: 'Noise Reduction / Restoration', effects: [
    'captureNoisePrint', 'noiseReduction',
    '-',
    'learnSoundModel', 'soundRemover',
    '-',
    'clickPopEliminator', 'hissReduction',
    '-',
    'adaptiveNoiseReduction', 'autoClickRemover', 'autoHeal', 'autoPhaseCorrection', 'dehummer', 'denoise',
    'dereverb',
  ] },
  { label: 'Reverb', effects: [
    'convolutionReverb', 'fullReverb', 'reverb', 'studioReverb', 'surroundReverb',
  ] },
  { label: 'Special', effects: [
    'distortion', 'dopplerShifter', 'guitarSuite', 'loudnessMaximizer', 'mastering', 'loudnessMeter',
    'vocalEnhancer',
  ] },
  { label: 'Stereo Imagery', effects: ['centerChannelExtractor', 'graphicPhaseShifter', 'stereoExpander'] },
  { label: 'Time and Pitch', effects: [
    'automaticPitchCorrection', 'manualPitchCorrection', 'pitchBender', 'pitchShifter', 'stretchPitch',
  ] },
];

/** The effects in the Effects menu: by category or, if the user prefers, in alphabetical groups. */
export function effectMenu({ commands, prefs }: App): MenuEntry[] {
  const command = (effect: string) => (effect === '-' ? effect : `fx.${effect}`);
  if (prefs.get('fxMenuSort') !== 'name') {
    return effectCategories.map(({ label, effects }) => ({ label, submenu: effects.map(command) }));
  }
  const known = effectCategories
    .flatMap(({ effects }) => effects.map(command))
    .filter((id) => commands.get(id))
    .map((id) => ({ id, label: commands.label(id) }));
  return groupAlphabetically(known).map(({ label, items }) => ({
    label,
    submenu: items.map(({ id }) => id),
  }));
}
