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

export const flanger = defineEffect({
  id: 'flanger',
  name: 'Flanger',
  group: 'Modulation',
  about:
    'Sweeps a very short delay against the input for a whoosh like a passing jet. Inverted flips the delayed copy for a hollower sound; Stereo Phasing offsets the sweep between the channels.',
  kind: 71,
  params: [
    ...inSection('Characteristics', [
      timeParam('initialDelay', 'Initial Delay Time', 0, 20, 1),
      timeParam('finalDelay', 'Final Delay Time', 0, 20, 5),
      numberParam('phasing', 'Stereo Phasing', 0, 360, 90, '°', { step: 1 }),
      percentParam('feedback', 'Feedback', 50, { max: 95 }),
      frequencyParam('rate', 'Modulation Rate', 0.01, 60, 0.3, { step: 0.001 }),
    ]),
    ...inSection('Mode', [
      boolParam('inverted', 'Inverted'),
      boolParam('special', 'Special Effects'),
      boolParam('sinusoidal', 'Sinusoidal', true),
    ]),
    percentParam('mix', 'Mix', 50, { ends: ['Dry', 'Wet'] }),
    decibelParam('gain', 'Output Gain', -20, 12, 0),
  ],
  // biome-ignore format: compact presets
  presets: [
    { name: 'Default', values: {} },
    { name: 'Jet Takeoff', values: {
      initialDelay: 0.3, finalDelay: 7, phasing: 0, feedback: 80, rate: 0.12, sinusoidal: false, gain: -2,
    } },
    { name: 'Near Zero Sweep', values: {
      initialDelay: 0, finalDelay: 2, phasing: 30, feedback: 40, rate: 0.2, inverted: true,
    } },
    { name: 'Metallic Resonator', values: {
      initialDelay: 2, finalDelay: 3, feedback: 90, rate: 0.08, mix: 55, gain: -4,
    } },
    { name: 'Gentle Swirl', values: {
      initialDelay: 1.5, finalDelay: 4, phasing: 120, feedback: 20, rate: 0.5, mix: 35,
    } },
    { name: 'Mirror Warp', values: {
      initialDelay: 0.5, finalDelay: 9, phasing: 180, feedback: 60, rate: 0.7, special: true, mix: 60, gain: -2,
    } },
  ],
  tail: ({ initialDelay, finalDelay, feedback }, rate) =>
    feedbackTailFrames((Math.max(initialDelay, finalDelay) * rate) / 1000, feedback / 100, rate),
});
