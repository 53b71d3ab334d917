import { defineEffect } from '../definition';
import { choiceParam, percentParam } from '../params';

export const vocalEnhancer = defineEffect({
  id: 'vocalEnhancer',
  name: 'Vocal Enhancer',
  group: 'Special',
  kind: 92,
  params: [
    choiceParam('mode', 'Mode', ['Male Voice', 'Female Voice', 'Music']),
    percentParam('amount', 'Amount', 100),
  ],
  presets: [
    { name: 'Low Voice', values: { mode: 0 } },
    { name: 'High Voice', values: { mode: 1 } },
    { name: 'Music Under Voice', values: { mode: 2 } },
    { name: 'Subtle Low Voice', values: { mode: 0, amount: 50 } },
    { name: 'Subtle High Voice', values: { mode: 1, amount: 50 } },
  ],
});
