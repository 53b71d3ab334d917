import { defineEffect } from '../definition';
import { frequencyParam, inSection, percentParam, timeParam } from '../params';
import { reverbTailFrames } from '../tails';

export const studioReverb = defineEffect({
  id: 'studioReverb',
  name: 'Studio Reverb',
  group: 'Reverb',
  kind: 80,
  params: [
    percentParam('roomSize', 'Room Size', 50),
    timeParam('decay', 'Decay', 100, 15000, 1500),
    percentParam('early', 'Early Reflections', 50),
    percentParam('width', 'Stereo Width', 100),
    frequencyParam('hfCut', 'High Frequency Cut', 20, 20000, 8000),
    frequencyParam('lfCut', 'Low Frequency Cut', 20, 4000, 80),
    percentParam('damping', 'Damping', 50),
    percentParam('diffusion', 'Diffusion', 80),
    ...inSection('Output Level', [percentParam('dry', 'Dry', 90), percentParam('wet', 'Wet', 40)]),
  ],
  // biome-ignore format: compact presets
  presets: [
    { name: 'Default', values: {} },
    { name: 'Vocal Booth', values: {
      roomSize: 12, decay: 350, early: 70, width: 60, hfCut: 7000, lfCut: 150, damping: 70, diffusion: 60,
      dry: 100, wet: 25,
    } },
    { name: 'Bright Small Room', values: {
      roomSize: 25, decay: 700, early: 60, width: 90, hfCut: 14000, lfCut: 120, damping: 20, diffusion: 75,
      dry: 95, wet: 30,
    } },
    { name: 'Drum Room', values: {
      roomSize: 40, decay: 1100, early: 80, hfCut: 10000, lfCut: 90, damping: 40, diffusion: 90, wet: 35,
    } },
    { name: 'Warm Hall', values: {
      roomSize: 80, decay: 2800, early: 40, hfCut: 6000, lfCut: 60, damping: 65, diffusion: 90, dry: 85,
    } },
    { name: 'Endless Space', values: {
      roomSize: 100, decay: 9000, early: 20, hfCut: 9000, lfCut: 50, damping: 40, diffusion: 100, dry: 70,
      wet: 55,
    } },
  ],
  tail: ({ decay }, rate) => reverbTailFrames(decay, 0, rate),
});
