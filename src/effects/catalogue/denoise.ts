import { defineEffect } from '../definition';
import { noisePreRoll } from '../noise-floor';
import { boolParam, choiceParam, decibelParam, percentParam } from '../params';

/** The frequencies that the effect processes most. */
export const processingFocus = choiceParam('focus', 'Processing Focus', [
  'All frequencies',
  'Low frequencies',
  'Mid frequencies',
  'High frequencies',
  'Low and high frequencies',
]);

export const denoise = defineEffect({
  id: 'denoise',
  name: 'DeNoise',
  group: 'Noise Reduction / Restoration',
  kind: 132,
  params: [
    percentParam('amount', 'Amount', 40),
    processingFocus,
    decibelParam('gain', 'Gain', -20, 20, 0),
    boolParam('noiseOnly', 'Output Noise Only'),
  ],
  presets: [
    { name: 'Gentle Cleanup', values: { amount: 25 } },
    { name: 'Voice Over Background Noise', values: { amount: 60, focus: 2, gain: 1 } },
    { name: 'Strong Broadband Removal', values: { amount: 85, gain: 2 } },
    { name: 'Air Conditioner Rumble', values: { amount: 60, focus: 1 } },
    { name: 'High Frequency Fizz', values: { amount: 50, focus: 3 } },
  ],
  latency: () => 2048,
  preRoll: noisePreRoll,
});
