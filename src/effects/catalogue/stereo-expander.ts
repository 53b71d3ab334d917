import { defineEffect } from '../definition';
import { decibelParam, numberParam, percentParam } from '../params';

export const stereoExpander = defineEffect({
  id: 'stereoExpander',
  name: 'Stereo Expander',
  group: 'Stereo Imagery',
  kind: 110,
  params: [
    numberParam('centerPan', 'Center Channel Pan', -100, 100, 0, '', { step: 1 }),
    percentParam('width', 'Stereo Width', 100, { max: 300 }),
    decibelParam('gain', 'Output Gain', -24, 12, 0),
  ],
  presets: [
    { name: 'Neutral', values: {} },
    { name: 'Wider Image', values: { width: 160 } },
    { name: 'Very Wide', values: { width: 240, gain: -2 } },
    { name: 'Narrower Image', values: { width: 60 } },
    { name: 'Fold to Mono', values: { width: 0 } },
    { name: 'Shift Center Left', values: { centerPan: -35 } },
    { name: 'Shift Center Right', values: { centerPan: 35 } },
  ],
});
