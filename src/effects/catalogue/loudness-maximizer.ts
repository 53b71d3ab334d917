import { defineEffect } from '../definition';
import { lookaheadFrames } from '../lookahead';
import { decibelParam, percentParam, timeParam } from '../params';

export const loudnessMaximizer = defineEffect({
  id: 'loudnessMaximizer',
  name: 'Loudness Maximizer',
  group: 'Special',
  kind: 38,
  params: [
    decibelParam('inputBoost', 'Boost', 0, 24, 6),
    decibelParam('ceiling', 'Output Ceiling', -12, 0, -0.3),
    timeParam('release', 'Release Time', 10, 1000, 100),
    timeParam('lookahead', 'Look-Ahead Time', 0.5, 10, 5),
    percentParam('lowBoost', 'Lift Quiet Passages', 0),
  ],
  // biome-ignore format: compact presets
  presets: [
    { name: 'Default', values: {} },
    { name: 'Subtle Loudness', values: { inputBoost: 3, ceiling: -1, release: 200, lookahead: 7 } },
    { name: 'Streaming Master', values: { ceiling: -1, release: 120, lowBoost: 15 } },
    { name: 'Maximum Impact', values: {
      inputBoost: 12, ceiling: -0.1, release: 50, lookahead: 4, lowBoost: 30,
    } },
    { name: 'Voice Presence', values: { inputBoost: 8, ceiling: -1, release: 150, lowBoost: 60 } },
  ],
  transfer: ({ inputBoost, ceiling }, level) => Math.min(level + inputBoost, ceiling),
  latency: ({ lookahead }, rate) => lookaheadFrames(lookahead, rate),
});
