import { declipRange } from '../declip/declipped-range';
import { defineEffect } from '../definition';
import { choiceParam, decibelParam, numberParam, percentParam } from '../params';

export const declipper = defineEffect({
  id: 'declipper',
  name: 'DeClipper',
  group: 'Diagnostics',
  about: 'Rebuilds peaks that were cut off, and lowers the level to make room for them.',
  kind: null,
  params: [
    decibelParam('gain', 'Gain', -24, 0, -3),
    percentParam('tolerance', 'Tolerance', 1, { max: 20, step: 0.1 }),
    numberParam('minRun', 'Minimum Clip Size', 1, 50, 3, 'samples', { step: 1 }),
    choiceParam('method', 'Interpolation', ['Cubic Spline', 'Linear Prediction']),
  ],
  presets: [
    { name: 'Restore Light Clipping', values: {} },
    { name: 'Restore Heavy Clipping', values: { gain: -6, tolerance: 2, minRun: 2, method: 1 } },
    { name: 'Hot Digital Master', values: { gain: -4, tolerance: 0.5, minRun: 4, method: 1 } },
    { name: 'Overdriven Recorder', values: { gain: -8, tolerance: 5 } },
  ],
  run: declipRange,
});
