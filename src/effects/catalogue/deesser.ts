import { defineEffect } from '../definition';
import { boolParam, choiceParam, decibelParam, frequencyParam } from '../params';

export const deesser = defineEffect({
  id: 'deesser',
  name: 'DeEsser',
  group: 'Amplitude and Compression',
  about:
    'Turns down harsh "s" and "sh" sounds, which it listens for in the shaded band. Multiband reduces only that band, Broadband the whole signal. Output Sibilance Only lets you hear what is being removed.',
  kind: 35,
  params: [
    choiceParam('mode', 'Mode', ['Broadband', 'Multiband'], 1),
    frequencyParam('frequency', 'Center Frequency', 1000, 16000, 6500),
    frequencyParam('bandwidth', 'Bandwidth', 100, 10000, 3000),
    decibelParam('threshold', 'Threshold', -80, 0, -30),
    decibelParam('reduction', 'Maximum Reduction', 0, 40, 12),
    boolParam('sibilanceOnly', 'Output Sibilance Only'),
  ],
  // biome-ignore format: compact presets
  presets: [
    { name: 'Default', values: {} },
    { name: 'Low Voice Sibilance', values: { frequency: 4800, bandwidth: 2500, threshold: -32, reduction: 10 } },
    { name: 'High Voice Sibilance', values: { frequency: 7800, bandwidth: 3500 } },
    { name: 'Gentle Broadband', values: { mode: 0, bandwidth: 4000, threshold: -26, reduction: 6 } },
    { name: 'Strong Ess Control', values: { frequency: 6000, bandwidth: 5000, threshold: -40, reduction: 20 } },
  ],
  readout: true,
});
