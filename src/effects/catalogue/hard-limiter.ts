import { defineEffect } from '../definition';
import { lookaheadFrames } from '../lookahead';
import { boolParam, choiceParam, decibelParam, timeParam } from '../params';

/** The additional latency of the true peak detection, in frames. */
const truePeakFrames = 8;

export const hardLimiter = defineEffect({
  id: 'hardLimiter',
  name: 'Hard Limiter',
  group: 'Amplitude and Compression',
  about:
    'Keeps peaks under a ceiling without audible clipping: it looks ahead and turns the level down just before each peak. True Peak also catches peaks that fall between samples.',
  kind: 30,
  params: [
    decibelParam('ceiling', 'Maximum Amplitude', -100, 0, -0.1),
    decibelParam('inputBoost', 'Input Boost', -100, 48, 0),
    timeParam('lookahead', 'Look-Ahead Time', 0.5, 20, 5),
    timeParam('release', 'Release Time', 10, 1000, 80),
    boolParam('link', 'Link Channels', true),
    choiceParam('truePeak', 'Detection', ['Peak', 'True Peak'], 0, { order: -1 }),
  ],
  presets: [
    { name: 'Default', values: {} },
    { name: 'Transparent Peak Catch', values: { ceiling: -0.3, lookahead: 7, release: 150 } },
    { name: 'Broadcast Safe -1 dB', values: { ceiling: -1, release: 100 } },
    { name: 'Streaming True Peak -1 dB', values: { ceiling: -1, release: 100, truePeak: 1 } },
    {
      name: 'Gentle Lift +3 dB',
      values: { ceiling: -0.5, inputBoost: 3, lookahead: 7, release: 200 },
    },
    { name: 'Loud and Tight +6 dB', values: { inputBoost: 6, lookahead: 4, release: 50 } },
    { name: 'Dialogue -2 dB Ceiling', values: { ceiling: -2, inputBoost: 4, release: 120 } },
  ],
  transfer: ({ inputBoost, ceiling }, level) => Math.min(level + inputBoost, ceiling),
  latency: ({ lookahead, truePeak }, rate) =>
    lookaheadFrames(lookahead, rate) + (truePeak === 1 ? truePeakFrames : 0),
});
