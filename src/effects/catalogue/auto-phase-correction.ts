import { defineEffect } from '../definition';
import { boolParam, choiceParam, numberParam, sizeParam, timeParam } from '../params';

export const autoPhaseCorrection = defineEffect({
  id: 'autoPhaseCorrection',
  name: 'Automatic Phase Correction',
  group: 'Noise Reduction / Restoration',
  kind: 137,
  params: [
    boolParam('globalShift', 'Global Time Shift', true),
    boolParam('alignBands', 'Auto Align Frequency Bands'),
    choiceParam('channel', 'Adjust', ['Left Channel', 'Right Channel', 'Both (Center)'], 2),
    timeParam('resolution', 'Time Resolution', 10, 2000, 300, { step: 10 }),
    sizeParam('analysisSize', 'Analysis Size', [512, 1024, 2048, 4096, 8192], 2048),
    numberParam('leftShift', 'Left Channel Shift', -1000, 1000, 0, 'µs', { step: 1 }),
    numberParam('rightShift', 'Right Channel Shift', -1000, 1000, 0, 'µs', { step: 1 }),
    boolParam('centerPan', 'Auto Center Panning'),
  ],
  presets: [
    { name: 'Align Two Microphones', values: { resolution: 500, analysisSize: 4096 } },
    { name: 'Tape Azimuth Fix', values: { alignBands: true, channel: 1 } },
    { name: 'Fast Tracking', values: { resolution: 80, analysisSize: 1024 } },
    { name: 'Even Out a Lopsided Recording', values: { resolution: 500, centerPan: true } },
  ],
  latency: ({ analysisSize }) => analysisSize,
});
