import { type PageContent, selectRow } from '../rows';

export const audioHardware: PageContent = {
  sections: [
    {
      items: [
        selectRow(
          'latencyHint',
          'Latency',
          [
            ['interactive', 'Lowest (most responsive)'],
            ['balanced', 'Balanced'],
            ['playback', 'Highest (fewest dropouts)'],
          ],
          {
            help: 'A larger buffer helps when playback crackles. Takes effect the next time playback starts from stopped.',
          },
        ),
      ],
    },
  ],
  note: 'The browser runs playback at the sample rate of the file or session when the device allows it.',
};
