import { defineEffect } from '../definition';
import { boolParam, inSection, percentParam } from '../params';

const range = { min: -200, max: 200 };

export const channelMixer = defineEffect({
  id: 'channelMixer',
  name: 'Channel Mixer',
  group: 'Amplitude and Compression',
  about:
    'Builds each output channel from a mix of the input channels. A negative amount inverts that input; 100 % of its own channel leaves a channel unchanged.',
  kind: 37,
  params: [
    ...inSection('Left Output', [
      percentParam('lToL', 'L', 100, range),
      percentParam('rToL', 'R', 0, range),
      boolParam('invertL', 'Invert Left Output'),
    ]),
    ...inSection('Right Output', [
      percentParam('lToR', 'L', 0, range),
      percentParam('rToR', 'R', 100, range),
      boolParam('invertR', 'Invert Right Output'),
    ]),
  ],
  presets: [
    { name: 'Default', values: {} },
    { name: 'Swap Channels', values: { lToL: 0, rToL: 100, lToR: 100, rToR: 0 } },
    { name: 'Mono Mix', values: { lToL: 50, rToL: 50, lToR: 50, rToR: 50 } },
    { name: 'Left to Both', values: { lToL: 100, rToL: 0, lToR: 100, rToR: 0 } },
    { name: 'Right to Both', values: { lToL: 0, rToL: 100, lToR: 0, rToR: 100 } },
    { name: 'Mid and Side', values: { lToL: 50, rToL: 50, lToR: 50, rToR: -50 } },
    { name: 'Vocal Cancel (Difference)', values: { lToL: 100, rToL: -100, lToR: -100, rToR: 100 } },
    { name: 'Fix Right Polarity', values: { invertR: true } },
  ],
  layout: {
    tabs: [
      { label: 'L', sections: ['Left Output'] },
      { label: 'R', sections: ['Right Output'] },
    ],
  },
});
