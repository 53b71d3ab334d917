import { defineEffect } from '../definition';
import { boolParam, choiceParam, numberParam, percentParam } from '../params';
import { stretchAndPitch } from '../processes/time-pitch';

export const stretchPitch = defineEffect({
  id: 'stretchPitch',
  name: 'Stretch and Pitch',
  group: 'Time and Pitch',
  about:
    'Makes the selection longer or shorter, and higher or lower, each by itself. Varispeed changes both at once, as a tape does.',
  kind: null,
  params: [
    choiceParam('algorithm', 'Algorithm', ['Spectral (music)', 'Waveform (speech)', 'Varispeed (tape)']),
    percentParam('stretch', 'Stretch', 100, {
      min: 10,
      max: 1000,
      // Sets a length of 30 seconds to within 2 ms.
      step: 0.01,
      scale: 'log',
      description: 'New duration as a percentage of the original',
    }),
    numberParam('semitones', 'Pitch Shift', -36, 36, 0, 'st', { step: 1 }),
    numberParam('cents', 'Cents', -100, 100, 0, 'ct', { step: 1 }),
    choiceParam('precision', 'Precision', ['Low', 'Medium', 'High'], 1),
    boolParam('lockChannels', 'Lock Stereo Channels', true),
    boolParam('formants', 'Preserve Formants'),
  ],
  presets: [
    { name: 'No Change', values: {} },
    { name: 'Half Speed', values: { stretch: 200 } },
    { name: 'Double Speed', values: { stretch: 50 } },
    { name: 'Ten Percent Slower', values: { stretch: 110 } },
    { name: 'Ten Percent Faster', values: { stretch: 90 } },
    { name: 'Up a Semitone', values: { semitones: 1 } },
    { name: 'Down a Semitone', values: { semitones: -1 } },
    { name: 'Speech Slower', values: { algorithm: 1, stretch: 125 } },
    { name: 'Speech Faster', values: { algorithm: 1, stretch: 80 } },
    { name: 'Tape Half Speed', values: { algorithm: 2, stretch: 200 } },
  ],
  run: stretchAndPitch,
});
