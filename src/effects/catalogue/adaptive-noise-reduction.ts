import { defineEffect } from '../definition';
import { noisePreRoll } from '../noise-floor';
import { boolParam, decibelParam, numberParam, percentParam, sizeParam, timeParam } from '../params';

export const adaptiveNoiseReduction = defineEffect({
  id: 'adaptiveNoiseReduction',
  name: 'Adaptive Noise Reduction',
  group: 'Noise Reduction / Restoration',
  about:
    'Learns the noise floor as it plays and keeps reducing what stays near it, so it needs no noise print. High Quality Mode overlaps more analysis frames and smooths the reduction: less watery residue, for about twice the processing.',
  kind: 134,
  params: [
    decibelParam('reduceBy', 'Reduce Noise By', 0, 60, 12),
    percentParam('noisiness', 'Noisiness', 20),
    decibelParam('noiseFloor', 'Fine Tune Noise Floor', -20, 20, 0),
    decibelParam('threshold', 'Signal Threshold', -20, 30, 3),
    timeParam('decay', 'Spectral Decay Rate', 0, 2000, 150, { step: 10 }),
    numberParam('broadband', 'Broadband Preservation', 0, 500, 100, 'Hz', { step: 5 }),
    sizeParam('fftSize', 'FFT Size', [256, 512, 1024, 2048, 4096, 8192], 1024),
    boolParam('highQuality', 'High Quality Mode (slower)'),
  ],
  // biome-ignore format: compact presets
  presets: [
    { name: 'Light Background Noise', values: { reduceBy: 8, noisiness: 15 } },
    { name: 'Heavy Background Noise', values: {
      reduceBy: 24, noisiness: 40, noiseFloor: 2, threshold: 2, decay: 250, broadband: 150, fftSize: 2048,
    } },
    { name: 'Dialogue in a Room', values: {
      reduceBy: 14, noisiness: 25, threshold: 4, decay: 120, broadband: 80,
    } },
    { name: 'Low Latency', values: { reduceBy: 10, decay: 100, fftSize: 256 } },
  ],
  latency: ({ fftSize }) => fftSize,
  preRoll: noisePreRoll,
});
