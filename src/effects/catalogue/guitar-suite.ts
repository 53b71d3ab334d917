import { defineEffect } from '../definition';
import { boolParam, choiceParam, decibelParam, frequencyParam, inSection, percentParam } from '../params';

const distortions = ['Clean Boost', 'Overdrive', 'Crunch', 'Fuzz', 'High Gain', 'Folded'];

const amplifiers = [
  'None',
  'Clean Combo 1x12',
  'Vintage Stack 4x12',
  'Modern Stack 4x12',
  'Bass Cabinet 1x15',
  'Practice Amp 1x8',
  'Telephone Box',
];

export const guitarSuite = defineEffect({
  id: 'guitarSuite',
  name: 'Guitar Suite',
  group: 'Special',
  kind: 91,
  params: [
    percentParam('compressor', 'Compressor', 20, { section: 'Compressor' }),
    ...inSection('Distortion', [
      choiceParam('distType', 'Distortion Type', distortions, 1),
      percentParam('distAmount', 'Distortion', 40),
    ]),
    ...inSection('Amplifier', [
      choiceParam('amp', 'Amplifier', amplifiers, 1),
      percentParam('ampAmount', 'Amplifier Amount', 100),
    ]),
    ...inSection('Filter', [
      choiceParam('filterType', 'Filter', ['Off', 'Low Pass', 'High Pass', 'Band Pass']),
      frequencyParam('filterFreq', 'Frequency', 20, 20000, 1500),
      percentParam('resonance', 'Resonance', 20),
    ]),
    percentParam('mix', 'Mix', 100),
    decibelParam('output', 'Output Gain', -24, 12, 0),
    boolParam('compBypass', 'Bypass Compressor', false, { section: 'Compressor' }),
    boolParam('distBypass', 'Bypass Distortion', false, { section: 'Distortion' }),
    boolParam('ampBypass', 'Bypass Amplifier', false, { section: 'Amplifier' }),
    boolParam('filterBypass', 'Bypass Filter', false, { section: 'Filter' }),
  ],
  // biome-ignore format: compact presets
  presets: [
    { name: 'Default', values: {} },
    { name: 'Sparkling Clean', values: { compressor: 40, distType: 0, distAmount: 20 } },
    { name: 'Blues Drive', values: { compressor: 25, distAmount: 55, amp: 2, output: -2 } },
    { name: 'Classic Crunch', values: { distType: 2, distAmount: 60, amp: 2, output: -4 } },
    { name: 'Fuzz Box', values: {
      compressor: 10, distType: 3, distAmount: 75, filterType: 1, filterFreq: 4000, output: -6,
    } },
    { name: 'Modern Metal', values: { compressor: 30, distType: 4, distAmount: 85, amp: 3, output: -6 } },
    { name: 'Bass Grit', values: { compressor: 50, distType: 2, distAmount: 30, amp: 4, mix: 70 } },
    { name: 'Megaphone Voice', values: {
      compressor: 60, distType: 2, distAmount: 35, amp: 6, filterType: 3, filterFreq: 1400, resonance: 30,
    } },
  ],
  latency: () => 27,
});
