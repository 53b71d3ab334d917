import { defineEffect } from '../definition';
import { decibelParam, inSection, numberParam, timeParam } from '../params';
import { markSounds, shortenSilences } from '../processes/silence';

/** The detection parameters of both effects for silences. */
function silenceParams({ silenceMin, audioMin }: { silenceMin: number; audioMin: number }) {
  return [
    ...inSection('Silence', [
      decibelParam('silenceThreshold', 'Silence Below', -100, 0, -40),
      timeParam('silenceMin', 'Silence For At Least', 10, 10000, silenceMin),
    ]),
    ...inSection('Audio', [
      decibelParam('audioThreshold', 'Audio Above', -100, 0, -36),
      timeParam('audioMin', 'Audio For At Least', 1, 2000, audioMin),
    ]),
  ] as const;
}

export const deleteSilence = defineEffect({
  id: 'deleteSilence',
  name: 'Delete Silence',
  group: 'Diagnostics',
  about: 'Finds silences and shortens them. What follows moves up.',
  kind: null,
  params: [
    ...silenceParams({ silenceMin: 500, audioMin: 20 }),
    numberParam('keep', 'Shorten Silence To', 0, 5000, 200, 'ms', { step: 1 }),
  ],
  // biome-ignore format: compact presets
  presets: [
    { name: 'Default', values: {} },
    { name: 'Trim Long Pauses', values: { silenceThreshold: -45, silenceMin: 1000, keep: 300 } },
    { name: 'Tight Dialogue', values: { silenceMin: 300, keep: 150 } },
    { name: 'Remove All Gaps', values: { silenceMin: 100, keep: 0 } },
    { name: 'Noisy Room', values: { silenceThreshold: -30, silenceMin: 600, audioThreshold: -26, keep: 250 } },
  ],
  run: shortenSilences,
});

export const markAudio = defineEffect({
  id: 'markAudio',
  name: 'Mark Audio',
  group: 'Diagnostics',
  about: 'Finds silences and adds a marker over each stretch of audio between them.',
  kind: null,
  params: [
    ...silenceParams({ silenceMin: 300, audioMin: 50 }),
    timeParam('padding', 'Marker Padding', 0, 2000, 50),
  ],
  // biome-ignore format: compact presets
  presets: [
    { name: 'Default', values: {} },
    { name: 'Speech Phrases', values: { silenceThreshold: -42, silenceMin: 250, audioMin: 80, padding: 80 } },
    { name: 'Separate Songs', values: {
      silenceThreshold: -50, silenceMin: 2000, audioThreshold: -45, audioMin: 1000, padding: 0,
    } },
    { name: 'Sound Effect Hits', values: {
      silenceThreshold: -45, silenceMin: 100, audioThreshold: -35, audioMin: 10, padding: 20,
    } },
  ],
  run: markSounds,
});
