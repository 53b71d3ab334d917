import { defineEffect } from '../definition';
import { cascadeResponseDb, designScientificFilter, filterFamily, filterMode } from '../filter-design';
import { choiceParam, decibelParam, frequencyParam, numberParam } from '../params';

const { lowPass, highPass, bandPass, bandStop } = filterMode;
const { butterworth, chebyshev, bessel } = filterFamily;

export const scientificFilter = defineEffect({
  id: 'scientificFilter',
  name: 'Scientific Filter',
  group: 'Filter and EQ',
  about:
    'Classic analog designs: Butterworth for the flattest passband, Chebyshev for a steeper edge at the cost of ripple, Bessel for the most even delay. The graph also shows phase and group delay to compare them.',
  kind: 15,
  params: [
    choiceParam('type', 'Type', ['Butterworth', 'Chebyshev', 'Bessel'], 0, { order: -2 }),
    choiceParam('mode', 'Mode', ['Low Pass', 'High Pass', 'Band Pass', 'Band Stop'], 0, { order: -2 }),
    numberParam('order', 'Order', 1, 8, 4, '', { step: 1 }),
    frequencyParam('cutoff', 'Cutoff', 10, 20000, 1000, { order: 1 }),
    frequencyParam('highCutoff', 'High Cutoff', 10, 20000, 4000, {
      order: 1,
    }),
    decibelParam('ripple', 'Passband Ripple', 0.01, 6, 1, {
      step: 0.01,
      order: 1,
    }),
    decibelParam('gain', 'Master Gain', -50, 50, 0, { order: 1 }),
    choiceParam('designBy', 'Design By', ['Order', 'Transition Bandwidth'], 0, {
      order: -1,
      control: 'radio',
    }),
    frequencyParam('transition', 'Transition Bandwidth', 1, 10000, 1000),
    decibelParam('stopAtten', 'Stop Attenuation', 3, 120, 40, { step: 1 }),
  ],
  enabledIf: {
    order: ({ designBy }) => designBy !== 1,
    highCutoff: ({ mode }) => mode === bandPass || mode === bandStop,
    ripple: ({ type }) => type === chebyshev,
    transition: ({ designBy }) => designBy === 1,
  },
  // biome-ignore format: compact presets
  presets: [
    { name: 'Smooth Low Pass 8 kHz', values: { type: bessel, mode: lowPass, cutoff: 8000 } },
    { name: 'Steep Rumble Cut', values: { type: butterworth, mode: highPass, order: 8, cutoff: 45 } },
    { name: 'Voice Band Only', values: {
      type: chebyshev, mode: bandPass, cutoff: 300, highCutoff: 3400, ripple: 0.5,
    } },
    { name: 'Remove 900 to 1100 Hz', values: {
      type: butterworth, mode: bandStop, cutoff: 900, highCutoff: 1100,
    } },
    { name: 'Brick Wall 16 kHz', values: {
      type: chebyshev, mode: lowPass, order: 8, cutoff: 16000, ripple: 0.1,
    } },
  ],
  layout: { wide: true },
  response: (values, frequencies, rate) =>
    cascadeResponseDb(designScientificFilter(values, rate), frequencies, rate, values.gain),
});
