import type { App } from '../../core/app';
import { formatFileSize } from '../../core/ui/byte-size';
import { confirmDialog, showDialog } from '../../core/ui/dialog';
import { buildElement } from '../../core/ui/element';
import type { Autosave } from './autosave';
import type { AutosaveRecord } from './record';
import './recover-dialog.css';

/** Offers to recover unsaved files of closed pages. Does nothing for an empty list. */
export async function showRecoverDialog(
  app: App,
  autosave: Autosave,
  records: readonly AutosaveRecord[],
): Promise<void> {
  if (records.length === 0) return;
  const rows = records.map((record) => {
    const label = `Recover ${record.name}`;
    return { record, box: buildElement('input', { type: 'checkbox', checked: true, 'aria-label': label }) };
  });
  const answer = await showDialog({
    title: 'Recover Unsaved Audio',
    body: buildElement(
      'div.recover-audio',
      buildElement('p', 'Quavelle closed with unsaved changes. These files were autosaved in this browser:'),
      rows.map(({ record, box }) =>
        buildElement(
          'label.check',
          box,
          buildElement('span.name', { translate: 'no' }, record.name),
          buildElement('span.unit', describe(app, record)),
        ),
      ),
    ),
    buttons: [
      { label: 'Discard', value: 'discard', danger: true },
      { label: 'Not Now', value: null },
      { label: 'Recover', value: 'recover', primary: true },
    ],
    onSubmit: (choice) => choice !== 'discard' || confirmDiscard(records.length),
  });
  if (answer === 'discard') await autosave.discard(records);
  if (answer !== 'recover') return;
  const chosen = rows.filter(({ box }) => box.checked).map(({ record }) => record);
  // The others are offered again next time.
  const { length } = await autosave.recover(chosen);
  if (length === 1) app.notify('Recovered 1 file. Save to keep it.');
  else if (length > 1) app.notify(`Recovered ${length} files. Save to keep them.`);
}

function confirmDiscard(count: number): Promise<boolean> {
  return confirmDialog({
    title: 'Discard Unsaved Audio',
    message: `Discard ${count === 1 ? 'this file' : `these ${count} files`}? The audio cannot be restored afterwards.`,
    confirm: 'Discard',
    danger: true,
  });
}

function describe(app: App, { frames, sampleRate, bytes, savedAt }: AutosaveRecord): string {
  const time = new Date(savedAt).toLocaleString(undefined, { dateStyle: 'medium', timeStyle: 'short' });
  return `${app.formatLength(frames, sampleRate)}, ${formatFileSize(bytes)}, autosaved ${time}`;
}
