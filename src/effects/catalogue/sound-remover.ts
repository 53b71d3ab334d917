import { UserError } from '../../core/command';
import { defineEffect } from '../definition';
import { boolParam, decibelParam, numberParam, percentParam, sizeParam } from '../params';
import { learnSound, removeSound } from '../processes/sound-remover';

export const soundRemover = defineEffect({
  id: 'soundRemover',
  name: 'Sound Remover (process)',
  group: 'Noise Reduction / Restoration',
  about:
    'Takes a recurring sound out of a recording, such as a tone, a whine or a noise under speech. Select an example of the sound alone, choose Learn Sound Model, then select what to clean.',
  kind: null,
  needsSoundModel: true,
  params: [
    numberParam('complexity', 'Sound Model Complexity', 1, 100, 8, '', { step: 1 }),
    numberParam('passes', 'Sound Refinement Passes', 1, 150, 40, '', { step: 1 }),
    numberParam('contentComplexity', 'Content Complexity', 1, 100, 16, '', { step: 1 }),
    percentParam('strength', 'Reduction Strength', 100),
    decibelParam('reduceBy', 'Maximum Reduction', 0, 80, 40),
    numberParam('sensitivity', 'Sensitivity', 1, 10, 5, '', { step: 0.5 }),
    sizeParam('fftSize', 'FFT Size', [512, 1024, 2048, 4096, 8192], 2048),
    boolParam('speech', 'Enhance for Speech'),
    numberParam('contentPasses', 'Content Refinement Passes', 1, 150, 40, '', { step: 1 }),
    boolParam('enhanced', 'Enhanced Suppression'),
    percentParam('suppression', 'Suppression Strength', 50),
  ],
  enabledIf: { suppression: ({ enhanced }) => enhanced },
  // biome-ignore format: compact presets
  presets: [
    { name: 'Default', values: {} },
    { name: 'Remove Beeps and Tones', values: {
      complexity: 4, contentComplexity: 24, reduceBy: 60, sensitivity: 6, fftSize: 4096,
    } },
    { name: 'Remove Background Hum or Whine', values: {
      complexity: 6, passes: 50, contentPasses: 50, contentComplexity: 20, fftSize: 8192,
    } },
    { name: 'Remove Sound Under Dialogue', values: {
      complexity: 10, passes: 50, contentPasses: 50, strength: 90, reduceBy: 30, speech: true,
    } },
    { name: 'Gentle Reduction', values: {
      passes: 30, contentPasses: 30, contentComplexity: 24, strength: 60, reduceBy: 15, sensitivity: 4,
    } },
    { name: 'Aggressive Removal', values: {
      complexity: 16, passes: 70, contentPasses: 70, contentComplexity: 12, reduceBy: 70, sensitivity: 8,
      enhanced: true, suppression: 60,
    } },
  ],
  context: (doc) => {
    if (doc?.soundModel) return { soundModel: doc.soundModel };
    throw new UserError(
      'Learn a sound model first: select an example of the sound only and choose Learn Sound Model.',
    );
  },
  run: removeSound,
  tasks: { learn: learnSound },
});
