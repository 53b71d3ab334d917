import { defineEffect } from '../definition';
import { choiceParam, frequencyParam, numberParam } from '../params';
import { pitchFftSize } from '../pitch';

const keys = ['C', 'C# / Db', 'D', 'D# / Eb', 'E', 'F', 'F# / Gb', 'G', 'G# / Ab', 'A', 'A# / Bb', 'B'];

export const automaticPitchCorrection = defineEffect({
  id: 'automaticPitchCorrection',
  name: 'Automatic Pitch Correction',
  group: 'Time and Pitch',
  kind: 121,
  params: [
    choiceParam('scale', 'Scale', ['Major', 'Minor', 'Chromatic'], 2),
    choiceParam('key', 'Key', keys),
    numberParam('attack', 'Attack', 1, 10, 7, '', {
      step: 0.1,
      description: 'How quickly notes are pulled into tune (1 slow, 10 fast)',
    }),
    numberParam('sensitivity', 'Sensitivity', 1, 200, 50, '', {
      step: 1,
      description: 'How noisy a note may be and still be corrected',
    }),
    choiceParam('reference', 'Reference Channel', ['Left', 'Right']),
    choiceParam('fftSize', 'FFT Size', ['1024', '2048', '4096'], 1),
    frequencyParam('calibration', 'A4 Calibration', 410, 470, 440, { step: 0.1, scale: 'linear' }),
  ],
  presets: [
    { name: 'Chromatic Gentle', values: { attack: 4, sensitivity: 40 } },
    { name: 'Chromatic Hard Tune', values: { attack: 10, sensitivity: 70 } },
    { name: 'C Major Natural', values: { scale: 0, key: 0, attack: 6 } },
    { name: 'A Minor Natural', values: { scale: 1, key: 9, attack: 6 } },
    { name: 'G Major Robotic', values: { scale: 0, key: 7, attack: 10, sensitivity: 80 } },
  ],
  readout: true,
  // The sizes apply to 44.1 and 48 kHz. Higher rates have larger ones.
  latency: ({ fftSize }, rate) => pitchFftSize(fftSize, rate),
});
