import {
  type ChoiceRow,
  checkRow,
  numberRow,
  numbers,
  type PageContent,
  type PreferenceOption,
  selectRow,
  whenOn,
} from '../rows';

/** Creates a row for a member of the setting `spectralSettings`. */
function spectralRow(member: string, label: string, options: readonly PreferenceOption[]): ChoiceRow {
  return { type: 'select', key: 'spectralSettings', member, label, options };
}

export const spectral: PageContent = {
  sections: [
    {
      items: [
        spectralRow('window', 'Window function', [
          [0, 'Hann'],
          [1, 'Hamming'],
          [2, 'Blackman'],
          [3, 'Blackman-Harris'],
          [4, 'Rectangular'],
        ]),
      ],
    },
    {
      title: 'Frequency Display',
      items: [
        spectralRow('fft', 'Resolution (FFT size)', numbers('points', 256, 512, 1024, 2048, 4096, 8192)),
        spectralRow(
          'minDb',
          'Decibel range',
          [60, 80, 100, 120, 140].map((range) => [-range, `${range} dB`]),
        ),
        checkRow('spectralLog', 'Logarithmic frequency scale'),
        checkRow('spectralGrid', 'Show frequency gridlines'),
        numberRow('spectralGridOpacity', 'Gridline opacity', {
          min: 2,
          max: 100,
          step: 1,
          unit: '%',
          enabledIf: whenOn('spectralGrid'),
        }),
        checkRow(
          'spectralPlaySelected',
          'Play only the selected frequencies while a spectral selection exists',
        ),
      ],
    },
    {
      title: 'Pitch Display',
      items: [
        selectRow(
          'pitchWindow',
          'Analysis window',
          [[0, 'Automatic'], ...numbers('points', 1024, 2048, 4096, 8192)],
          {
            help: 'Longer windows follow low voices and bass more reliably; shorter ones react faster.',
          },
        ),
        numberRow('pitchMinHz', 'Lowest pitch', { min: 20, max: 1000, step: 5, unit: 'Hz' }),
        numberRow('pitchMaxHz', 'Highest pitch', { min: 100, max: 4000, step: 10, unit: 'Hz' }),
      ],
    },
  ],
};
