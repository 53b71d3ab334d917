import { renderCopiesButton } from '../custom/buttons';
import { checkRow, numberRow, type PageContent, selectRow, whenOn } from '../rows';

export const autoSave: PageContent = {
  sections: [
    {
      items: [
        checkRow('autosave', 'Keep recovery copies of unsaved audio files in this browser', {
          help: 'If the tab closes unexpectedly, Quavelle offers to restore them the next time it starts.',
          keywords: 'autosave',
        }),
        selectRow(
          'autosaveInterval',
          'Save a recovery copy every',
          [
            [15, '15 seconds'],
            [30, '30 seconds'],
            [60, '1 minute'],
            [120, '2 minutes'],
            [300, '5 minutes'],
            [600, '10 minutes'],
          ],
          { enabledIf: whenOn('autosave'), keywords: 'autosave' },
        ),
        {
          type: 'custom',
          label: 'Recover unsaved files',
          keywords: 'restore crash recovery',
          keys: [],
          render: (app) => renderCopiesButton(app, 'file.recover', 'Recover Unsaved Files...'),
        },
      ],
    },
    {
      title: 'Multitrack Session Backups',
      items: [
        checkRow('sessionBackup', 'Back up open multitrack sessions automatically', {
          help: 'Backups are kept in this browser, with the audio the session uses. A session that closed with unsaved changes is offered for restore the next time Quavelle starts.',
          keywords: 'backup history versions',
        }),
        numberRow('sessionBackupInterval', 'Back up every', {
          min: 1,
          max: 120,
          step: 1,
          unit: 'minutes',
          enabledIf: whenOn('sessionBackup'),
        }),
        numberRow('sessionBackupMax', 'Backups kept per session', {
          min: 1,
          max: 100,
          step: 1,
          help: 'The oldest backup is deleted when a session has more.',
          enabledIf: whenOn('sessionBackup'),
        }),
        {
          type: 'custom',
          label: 'Session backups',
          keywords: 'restore backup session open',
          keys: [],
          render: (app) => renderCopiesButton(app, 'file.restoreBackup', 'Restore Session Backup...'),
        },
      ],
    },
  ],
};
