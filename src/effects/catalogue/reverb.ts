/*
 * Declares a reverb through its parameters and presets, and works out how long it sounds on after
 * the input ends. The dry and wet levels are separate settings and not one mix, so a preset can
 * raise or lower either by itself.
 */
import { defineEffect } from '../definition';
import { boolParam, frequencyParam, inSection, percentParam, timeParam } from '../params';
import { reverbTailFrames } from '../tails';

/**
 * A preset lists just what it changes: Tight Space names no attack and relies on the default of 0.
 * Sum Inputs comes last in the list but names the Output Level section, so it joins Dry and Wet.
 */
export const reverb = defineEffect({
  id: 'reverb',
  name: 'Reverb',
  group: 'Reverb',
  kind: 81,
  params: [
    timeParam('decay', 'Decay Time', 20, 15000, 2000),
    timeParam('preDelay', 'Pre-Delay', 0, 500, 20),
    timeParam('attack', 'Attack Time', 0, 1000, 0),
    frequencyParam('highCut', 'High Frequency Cut', 500, 20000, 7000),
    frequencyParam('lowCut', 'Low Frequency Cut', 10, 2000, 100),
    percentParam('diffusion', 'Diffusion', 80),
    ...inSection('Output Level', [
      percentParam('dry', 'Dry', 80, { max: 200 }),
      percentParam('wet', 'Wet', 35, { max: 500 }),
    ]),
    percentParam('perception', 'Perception', 70, { max: 200, ends: ['Absorbent', 'Reflective'] }),
    boolParam('sumInputs', 'Sum Inputs', false, { section: 'Output Level' }),
  ],
  // biome-ignore format: compact presets
  presets: [
    { name: 'Default', values: {} },
    { name: 'Ambient Wash', values: {
      decay: 6000, preDelay: 40, attack: 150, highCut: 6000, lowCut: 150, diffusion: 100, dry: 70, wet: 60,
    } },
    { name: 'Slow Bloom', values: {
      decay: 3500, preDelay: 10, attack: 450, highCut: 8000, lowCut: 120, diffusion: 90, dry: 85, wet: 45,
    } },
    { name: 'Tight Space', values: {
      decay: 600, preDelay: 5, highCut: 10000, lowCut: 200, diffusion: 70, dry: 95, wet: 25,
    } },
    { name: 'Distant Voice', values: {
      decay: 2500, preDelay: 80, attack: 60, highCut: 3500, lowCut: 300, diffusion: 85, dry: 40, wet: 70,
    } },
    { name: 'Bright Splash', values: {
      decay: 1500, preDelay: 25, highCut: 16000, lowCut: 250, diffusion: 75, dry: 85, wet: 40,
    } },
  ],
  // Attack and pre-delay both postpone the decay, so they are added up. Ambient Wash passes a
  // decay of 6000 and a delay of 150 + 40 = 190.
  tail: ({ decay, attack, preDelay }, rate) => reverbTailFrames(decay, attack + preDelay, rate),
});
