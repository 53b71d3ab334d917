import { defineEffect } from '../definition';
import { shelfPeakResponseDb } from '../filter-design';
import {
  boolParam,
  decibelParam,
  frequencyParam,
  inSection,
  numberParam,
  percentParam,
  qParam,
  timeParam,
} from '../params';
import { reverbTailFrames } from '../tails';

export const fullReverb = defineEffect({
  id: 'fullReverb',
  name: 'Full Reverb',
  group: 'Reverb',
  kind: 82,
  params: [
    ...inSection('Reverb', [
      timeParam('decay', 'Decay Time', 20, 15000, 1800),
      timeParam('preDelay', 'Pre-Delay Time', 0, 500, 12),
      percentParam('diffusion', 'Diffusion', 85),
      percentParam('perception', 'Perception', 40),
      numberParam('roomSize', 'Room Size', 10, 20000, 450, 'm³', { step: 1, scale: 'log' }),
      numberParam('dimension', 'Dimension (width : depth)', 0.25, 4, 1.5, '', { step: 0.01, scale: 'log' }),
      frequencyParam('hpCut', 'High Pass Cutoff', 10, 20000, 60),
    ]),
    ...inSection('Coloration', [
      frequencyParam('lowShelfFreq', 'Low Shelf Frequency', 20, 1000, 180),
      decibelParam('lowShelfGain', 'Low Shelf Level', -15, 15, 0),
      frequencyParam('midFreq', 'Mid Band Frequency', 100, 10000, 1200),
      decibelParam('midGain', 'Mid Band Level', -15, 15, 0),
      qParam('midQ', 'Mid Band Q', 0.2, 10, 1),
      frequencyParam('highShelfFreq', 'High Shelf Frequency', 1000, 20000, 5000),
      decibelParam('highShelfGain', 'High Shelf Level', -15, 15, -3),
    ]),
    ...inSection('Output Level', [
      percentParam('dry', 'Dry', 90, { max: 200 }),
      percentParam('reverb', 'Reverberation', 30, { max: 500 }),
      percentParam('early', 'Early Reflections', 25, { max: 200 }),
    ]),
    percentParam('location', 'Left/Right Location', 0, { min: -100, section: 'Reverb' }),
    ...inSection('Output Level', [
      boolParam('includeDirect', 'Include Direct'),
      boolParam('sumInputs', 'Sum Inputs'),
    ]),
  ],
  // biome-ignore format: compact presets
  presets: [
    { name: 'Default', values: {} },
    { name: 'Wood Panel Room', values: {
      decay: 900, preDelay: 6, perception: 55, roomSize: 120, dimension: 1.3, lowShelfGain: 2, highShelfGain: -5,
      reverb: 25, early: 35,
    } },
    { name: 'Concert Stage', values: {
      decay: 2400, preDelay: 22, perception: 30, roomSize: 6000, dimension: 1.6, midGain: 1, highShelfGain: -4,
      reverb: 35, early: 20,
    } },
    { name: 'Long Corridor', values: {
      decay: 1600, preDelay: 8, diffusion: 60, perception: 80, roomSize: 300, dimension: 0.25, early: 45,
    } },
    { name: 'Stone Church', values: {
      decay: 5200, preDelay: 35, perception: 35, roomSize: 15000, dimension: 0.6, lowShelfGain: 3,
      highShelfGain: -6, dry: 80, reverb: 45, early: 20,
    } },
    { name: 'Bright Garage', values: {
      decay: 1300, preDelay: 4, perception: 70, roomSize: 90, dimension: 1.8, midFreq: 2500, midGain: 2,
      highShelfGain: 4, early: 40,
    } },
  ],
  tail: ({ decay, preDelay }, rate) => reverbTailFrames(decay, preDelay, rate),
  response: (values, frequencies, rate) => {
    const { lowShelfFreq, lowShelfGain, midFreq, midGain, midQ, highShelfFreq, highShelfGain } = values;
    return Float32Array.from(
      frequencies,
      (frequency) =>
        shelfPeakResponseDb('low', lowShelfFreq, lowShelfGain, Math.SQRT1_2, frequency, rate) +
        shelfPeakResponseDb('peak', midFreq, midGain, midQ, frequency, rate) +
        shelfPeakResponseDb('high', highShelfFreq, highShelfGain, Math.SQRT1_2, frequency, rate),
    );
  },
});
