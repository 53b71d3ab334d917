import { defineEffect } from '../definition';
import { compressionGainDb } from '../level-curve';
import { decibelParam, percentParam, ratioParam, timeParam } from '../params';

export const tubeCompressor = defineEffect({
  id: 'tubeCompressor',
  name: 'Tube-modeled Compressor',
  group: 'Amplitude and Compression',
  about:
    'A compressor with the soft, rounded saturation of a tube stage. Drive adds harmonics; Character makes the saturation uneven for a warmer color of even harmonics.',
  kind: 34,
  params: [
    decibelParam('threshold', 'Threshold', -60, 0, -20),
    ratioParam('ratio', 'Ratio', 3),
    timeParam('attack', 'Attack Time', 0.1, 500, 20),
    timeParam('release', 'Release Time', 1, 5000, 250),
    decibelParam('outputGain', 'Output Gain', -30, 30, 0),
    decibelParam('drive', 'Drive', 0, 24, 6),
    percentParam('character', 'Character', 30),
  ],
  // biome-ignore format: compact presets
  presets: [
    { name: 'Default', values: {} },
    { name: 'Warm Vocal', values: {
      threshold: -22, ratio: 2.5, attack: 15, release: 200, outputGain: 3, drive: 8, character: 40,
    } },
    { name: 'Vintage Bus', values: {
      threshold: -16, ratio: 2, attack: 30, release: 400, outputGain: 2, drive: 4, character: 25,
    } },
    { name: 'Gritty Bass', values: {
      threshold: -24, ratio: 5, attack: 10, release: 150, outputGain: 4, drive: 16, character: 60,
    } },
    { name: 'Clean Leveling', values: { outputGain: 3, drive: 0, character: 0 } },
  ],
  readout: true,
  layout: {
    meters: {
      main: [
        { index: 0, label: 'Input', kind: 'level' },
        { index: 1, label: 'Reduction', kind: 'gr', min: -24 },
        { index: 2, label: 'Output', kind: 'level' },
      ],
    },
  },
  transfer: ({ threshold, ratio, outputGain }, level) =>
    level + compressionGainDb(level, threshold, ratio, 10) + outputGain,
});
