import { defineEffect } from '../definition';
import { msToFrames } from '../lookahead';
import { boolParam, percentParam, sectionParams, timeParam } from '../params';

const channel = [
  timeParam('delay', 'Delay Time', -500, 2000, 250, { step: 0.1 }),
  percentParam('mix', 'Mix', 50, { ends: ['Dry', 'Wet'] }),
  boolParam('invert', 'Invert'),
] as const;

export const delay = defineEffect({
  id: 'delay',
  name: 'Delay',
  group: 'Delay and Echo',
  about:
    'Delays each channel on its own. A negative time moves that channel earlier than the other. Mix blends the delayed copy with the input.',
  kind: 60,
  params: [
    ...sectionParams('Left Channel', 'left', channel),
    ...sectionParams('Right Channel', 'right', channel),
  ],
  // biome-ignore format: compact presets
  presets: [
    { name: 'Default', values: {} },
    { name: 'Quick Slapback', values: { leftDelay: 90, leftMix: 35, rightDelay: 105, rightMix: 35 } },
    { name: 'Stereo Doubler', values: { leftDelay: 12, leftMix: 45, rightDelay: 23, rightMix: 45 } },
    { name: 'Haas Widener', values: { leftDelay: 0, leftMix: 0, rightDelay: 18, rightMix: 100 } },
    { name: 'Long Throw', values: { leftDelay: 500, leftMix: 40, rightDelay: 750, rightMix: 40 } },
    { name: 'Flip Right Polarity', values: {
      leftDelay: 0, leftMix: 0, rightDelay: 0, rightMix: 100, rightInvert: true,
    } },
    { name: 'Left Leads by 15 ms', values: { leftDelay: -15, leftMix: 100, rightDelay: 0, rightMix: 100 } },
  ],
  // A negative delay of one channel is a latency of all others.
  latency: ({ leftDelay, rightDelay }, rate) => msToFrames(-Math.min(leftDelay, rightDelay), rate),
  tail: ({ leftDelay, rightDelay }, rate) => (Math.max(leftDelay, rightDelay) * rate) / 1000,
});
