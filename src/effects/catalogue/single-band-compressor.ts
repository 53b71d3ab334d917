import { defineEffect } from '../definition';
import { compressionGainDb } from '../level-curve';
import { boolParam, choiceParam, decibelParam, ratioParam, timeParam } from '../params';

export const singleBandCompressor = defineEffect({
  id: 'singleBandCompressor',
  name: 'Single-band Compressor',
  group: 'Amplitude and Compression',
  about:
    'Turns down levels above the threshold by the ratio, as smoothly as the attack and release times say. Output Gain makes up for the lost level.',
  kind: 31,
  params: [
    decibelParam('threshold', 'Threshold', -60, 0, -20),
    ratioParam('ratio', 'Ratio', 4),
    timeParam('attack', 'Attack Time', 0.1, 500, 10),
    timeParam('release', 'Release Time', 1, 5000, 100),
    decibelParam('outputGain', 'Output Gain', -30, 30, 0),
    decibelParam('knee', 'Knee Width', 0, 24, 6),
    choiceParam('detection', 'Detection', ['Peak', 'RMS']),
    boolParam('link', 'Link Channels', true),
  ],
  presets: [
    { name: 'Default', values: {} },
    {
      name: 'Gentle Glue',
      values: { threshold: -18, ratio: 2, attack: 30, release: 300, outputGain: 2, knee: 12, detection: 1 },
    },
    {
      name: 'Steady Voice',
      values: { threshold: -24, ratio: 3, attack: 5, release: 150, outputGain: 5, knee: 8, detection: 1 },
    },
    {
      name: 'Punchy Drums',
      values: { ratio: 5, attack: 25, release: 80, outputGain: 4, knee: 3 },
    },
    {
      name: 'Bass Control',
      values: { threshold: -22, attack: 15, release: 200, outputGain: 3, detection: 1 },
    },
    {
      name: 'Heavy Squash',
      values: { threshold: -35, ratio: 12, attack: 1, release: 60, outputGain: 12, knee: 2 },
    },
  ],
  transfer: ({ threshold, ratio, knee, outputGain }, level) =>
    level + compressionGainDb(level, threshold, ratio, knee) + outputGain,
});
