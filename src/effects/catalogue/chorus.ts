import { defineEffect } from '../definition';
import {
  boolParam,
  decibelParam,
  frequencyParam,
  inSection,
  numberParam,
  percentParam,
  timeParam,
} from '../params';
import { feedbackTailFrames } from '../tails';

export const chorus = defineEffect({
  id: 'chorus',
  name: 'Chorus',
  group: 'Modulation',
  about:
    'Thickens a sound into several voices, each a slightly delayed and gently wavering copy, spread across the stereo field. Binaural cues make the spread more convincing on headphones.',
  kind: 70,
  params: [
    ...inSection('Characteristics', [
      numberParam('voices', 'Voices', 2, 8, 5, '', { step: 1, control: 'select' }),
      timeParam('delay', 'Delay Time', 1, 50, 12),
      frequencyParam('delayRate', 'Delay Rate', 0.02, 12, 0.6, { step: 0.01 }),
      percentParam('feedback', 'Feedback', 0, { max: 90 }),
      timeParam('spread', 'Spread', 0, 200, 10),
      decibelParam('depth', 'Modulation Depth', 0, 15, 2),
      frequencyParam('modRate', 'Modulation Rate', 0.02, 30, 1.2, { step: 0.01 }),
    ]),
    percentParam('width', 'Stereo Field', 80, { section: 'Stereo Width', ends: ['Narrow', 'Wide'] }),
    ...inSection('Output Level', [
      percentParam('dry', 'Dry', 70, { max: 200 }),
      percentParam('wet', 'Wet', 50, { max: 200 }),
    ]),
    boolParam('quality', 'Highest Quality', true, { section: 'Characteristics' }),
    ...inSection('Stereo Width', [
      boolParam('average', 'Average Left and Right Input', false, { order: -1 }),
      boolParam('binaural', 'Add Binaural Cues', false, { order: -1 }),
    ]),
  ],
  // biome-ignore format: compact presets
  presets: [
    { name: 'Default', values: {} },
    { name: 'Lush Ensemble', values: {
      voices: 8, delay: 18, delayRate: 0.4, feedback: 10, spread: 22, depth: 3, modRate: 0.9, width: 100,
      dry: 65, wet: 60,
    } },
    { name: 'Subtle Thickener', values: {
      voices: 3, delay: 9, delayRate: 0.35, spread: 6, depth: 1, modRate: 0.5, width: 60, dry: 85, wet: 30,
    } },
    { name: 'Twelve String Shimmer', values: {
      voices: 2, delay: 6, delayRate: 1.1, spread: 3, depth: 0.5, modRate: 2, width: 70, dry: 75, wet: 55,
    } },
    { name: 'Vocal Double', values: {
      voices: 2, delay: 24, delayRate: 0.25, spread: 8, depth: 1.5, modRate: 0.3, width: 90, dry: 80, wet: 45,
    } },
    { name: 'Headphone Ensemble', values: {
      voices: 6, delay: 15, delayRate: 0.5, feedback: 5, spread: 18, modRate: 0.8, width: 100, dry: 80, wet: 70,
      binaural: true,
    } },
    { name: 'Seasick Wobble', values: {
      voices: 4, delay: 30, delayRate: 3.5, feedback: 35, spread: 15, depth: 6, modRate: 4, width: 100, dry: 50,
      wet: 70,
    } },
  ],
  layout: { wide: true, columns: [['Characteristics'], ['Stereo Width', 'Output Level']] },
  tail: ({ delay, spread, binaural, feedback }, rate) => {
    // Modulation lengthens the delay by up to 30 %, and the binaural cues add 0.65 ms for the far ear.
    const maxDelay = 1.3 * delay + spread + (binaural ? 0.65 : 0);
    return feedbackTailFrames((maxDelay * rate) / 1000, feedback / 100, rate);
  },
});
