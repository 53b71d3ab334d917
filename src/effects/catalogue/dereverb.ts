import { defineEffect } from '../definition';
import { boolParam, decibelParam, percentParam, timeParam } from '../params';
import { processingFocus } from './denoise';

export const dereverb = defineEffect({
  id: 'dereverb',
  name: 'DeReverb',
  group: 'Noise Reduction / Restoration',
  kind: 133,
  params: [
    percentParam('amount', 'Amount', 50),
    processingFocus,
    decibelParam('gain', 'Gain', -20, 20, 0),
    timeParam('decay', 'Room Decay (RT60)', 100, 5000, 800, { step: 10 }),
    boolParam('autoGain', 'Auto Gain'),
  ],
  presets: [
    { name: 'Small Room', values: { decay: 400 } },
    { name: 'Lecture Hall', values: { amount: 70, focus: 2, gain: 2, decay: 1500 } },
    { name: 'Echoey Kitchen', values: { amount: 65, gain: 1, decay: 700 } },
    { name: 'Light Touch', values: { amount: 25 } },
  ],
  latency: () => 2048,
});
