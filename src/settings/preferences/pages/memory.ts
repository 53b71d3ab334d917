import { renderMemory } from '../custom/memory';
import { type PageContent, selectRow } from '../rows';

export const memory: PageContent = {
  sections: [
    {
      items: [
        {
          type: 'custom',
          label: 'Memory in use',
          keywords: 'ram memory usage open files heap',
          keys: [],
          bare: true,
          render: renderMemory,
        },
        selectRow(
          'memoryWarnMb',
          'Warn when open audio uses more than',
          [
            [0, 'Never'],
            [512, '512 MB'],
            [1024, '1 GB'],
            [2048, '2 GB'],
            [4096, '4 GB'],
          ],
          {
            help: 'Browsers stop a tab that runs out of memory. The warning is a reminder to save and close files you no longer need.',
          },
        ),
      ],
    },
  ],
};
