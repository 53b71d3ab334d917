import {
  checkRow,
  numberRow,
  type PageContent,
  type PreferenceOption,
  radioRow,
  selectRow,
  whenOn,
} from '../rows';

const scrolling: readonly PreferenceOption[] = [
  ['page', 'Page by page'],
  ['center', 'Keep the playhead centered'],
];

export const playback: PageContent = {
  sections: [
    {
      title: 'Playback',
      items: [
        checkRow('autoScroll', 'Scroll the view to follow the playhead'),
        radioRow('scrollWave', 'Scrolling in the Waveform editor', scrolling, {
          enabledIf: whenOn('autoScroll'),
        }),
        radioRow('scrollMulti', 'Scrolling in the Multitrack editor', scrolling, {
          enabledIf: whenOn('autoScroll'),
        }),
        checkRow('returnToStart', 'Return the playhead to where playback started'),
        radioRow(
          'returnToStartOn',
          'Return it on the',
          [
            ['first', 'First stop'],
            ['second', 'Second stop (the first stop leaves it where it is)'],
          ],
          { enabledIf: whenOn('returnToStart') },
        ),
        checkRow('scrollAfterReturn', 'Scroll to the playhead after it returns', {
          enabledIf: whenOn('returnToStart'),
        }),
        checkRow('stopAtSelectionEnd', 'Stop at the end of the selection when playback starts inside it'),
        checkRow('skipSelection', 'Skip the selection during playback'),
        checkRow('scrubAudio', 'Play audio while dragging the playhead in the time ruler'),
        selectRow(
          'shuttleSpeed',
          'J/K/L shuttle starting speed',
          [
            [1, 'Normal (1x)'],
            [1.5, '1.5x'],
            [2, '2x'],
            [4, '4x'],
          ],
          { help: 'L plays forward and J backward; pressing again doubles the speed, K stops.' },
        ),
      ],
    },
    {
      title: 'Level Meters',
      items: [
        numberRow('meterCaution', 'Caution color from', { min: -60, max: 0, step: 0.5, unit: 'dBFS' }),
        numberRow('meterWarning', 'Warning color from', { min: -60, max: 0, step: 0.5, unit: 'dBFS' }),
      ],
    },
    {
      title: 'Recording',
      items: [
        selectRow(
          'prerollSeconds',
          'Pre-roll before punching in over a selection',
          [
            [0, 'Off'],
            [1, '1 second'],
            [2, '2 seconds'],
            [3, '3 seconds'],
            [5, '5 seconds'],
            [10, '10 seconds'],
          ],
          { help: 'Plays the audio before the selection, then records over it.' },
        ),
        checkRow('prerollCountdown', 'Show a countdown during pre-roll', {
          enabledIf: (prefs) => prefs.get('prerollSeconds') > 0,
        }),
      ],
    },
  ],
};
