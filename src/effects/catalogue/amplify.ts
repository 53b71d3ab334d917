import { defineEffect } from '../definition';
import { boolParam, decibelParam } from '../params';

export const amplify = defineEffect({
  id: 'amplify',
  name: 'Amplify',
  group: 'Amplitude and Compression',
  about: 'Raises or lowers the level of each channel. Linked sliders keep the channels in balance.',
  kind: 1,
  params: [
    decibelParam('left', 'Left', -96, 48, 0, { section: 'Gain' }),
    decibelParam('right', 'Right', -96, 48, 0, { section: 'Gain' }),
    boolParam('linked', 'Link Sliders', true, { section: 'Gain' }),
  ],
  linked: { by: 'linked', ids: ['left', 'right'] },
  presets: [
    { name: 'Default', values: {} },
    { name: '+3 dB Boost', values: { left: 3, right: 3 } },
    { name: '+10 dB Boost', values: { left: 10, right: 10 } },
    { name: '-3 dB Cut', values: { left: -3, right: -3 } },
    { name: '-10 dB Cut', values: { left: -10, right: -10 } },
  ],
});
