import type { App } from '../../core/app';
import { isCancellation } from '../../core/command';
import { pluralize } from '../../core/pluralize';
import { showDialog } from '../../core/ui/dialog';
import { buildElement } from '../../core/ui/element';
import '../../files/autosave/recover-dialog.css';
import type { SessionDocument } from '../../session/document';
import { type BackupManifest, byGroup } from './manifest';
import type { SessionBackup } from './session-backup';

/**
 * Offers sessions that were left unsaved by an earlier page. They are not offered again, unless restoring one was
 * cancelled.
 */
export async function showRestoreSessionsDialog(
  app: App,
  backups: SessionBackup,
  manifests: readonly BackupManifest[],
): Promise<SessionDocument[]> {
  if (manifests.length === 0) return [];
  const rows = manifests.map((manifest) => {
    const label = `Restore ${manifest.name}`;
    return { manifest, box: buildElement('input', { type: 'checkbox', checked: true, ariaLabel: label }) };
  });
  const restores = await showDialog({
    title: 'Restore Multitrack Sessions',
    // It opens unasked while someone may be tapping elsewhere, and isn't shown again.
    ignoresOutsideClicks: true,
    body: buildElement(
      'div.recover-audio',
      buildElement(
        'p',
        'These sessions had unsaved changes when Quavelle last closed. Their latest backups are in this browser:',
      ),
      rows.map(({ manifest, box }) =>
        buildElement(
          'label.check',
          box,
          buildElement('span.name', { translate: 'no' }, manifest.name),
          buildElement('span.unit', describe(manifest)),
        ),
      ),
      buildElement('p', 'Older backups stay available in File > Restore Session Backup.'),
    ),
    buttons: [
      { label: 'Not Now', value: false },
      { label: 'Restore', value: true, primary: true },
    ],
  });
  const restored: SessionDocument[] = [];
  const handled = new Set(manifests);
  for (const { manifest, box } of restores ? rows : []) {
    if (!box.checked) continue;
    try {
      restored.push(await backups.restore(manifest, { afterCrash: true }));
      // If this page crashes before it has made a backup, the session is offered again.
      handled.delete(manifest);
    } catch (error) {
      if (isCancellation(error)) {
        handled.delete(manifest);
        continue;
      }
      console.error('[session backup] restore failed', error);
      app.notify(`"${manifest.name}" could not be restored.`, { error: true });
    }
  }
  const { length } = restored;
  if (length === 1) app.notify('Restored 1 session. Save to keep it.');
  else if (length > 1) app.notify(`Restored ${length} sessions. Save to keep them.`);
  await backups.markOffered([...handled]);
  await backups.run();
  return restored;
}

/** Opens any backup as a new session. Returns null if there is none, or the user cancels. */
export async function showRestoreBackupDialog(
  app: App,
  backups: SessionBackup,
): Promise<SessionDocument | null> {
  const manifests = await backups.list();
  if (manifests.length === 0) {
    app.notify('There are no session backups in this browser.');
    return null;
  }
  let chosen = manifests[0];
  const row = (manifest: BackupManifest) =>
    buildElement(
      'label.check',
      buildElement('input', {
        type: 'radio',
        name: 'session-backup',
        checked: manifest === chosen,
        onchange: () => (chosen = manifest),
      }),
      buildElement('span.name', timeOf(manifest, 'medium')),
      buildElement('span.unit', manifest.dirty ? 'unsaved changes' : 'saved'),
    );
  const opens = await showDialog({
    title: 'Restore Session Backup',
    body: buildElement(
      'div.recover-audio',
      buildElement('p', 'Choose a backup to open as a new session:'),
      byGroup(manifests).map((group) => [
        buildElement('strong', { translate: 'no' }, group[0].name),
        group.map(row),
      ]),
    ),
    buttons: [
      { label: 'Cancel', value: false },
      { label: 'Open', value: true, primary: true },
    ],
  });
  return opens ? backups.restore(chosen) : null;
}

function describe(manifest: BackupManifest): string {
  return `${pluralize(manifest.media.length, 'media file')}, backed up ${timeOf(manifest, 'short')}`;
}

function timeOf({ savedAt }: BackupManifest, timeStyle: 'short' | 'medium'): string {
  return new Date(savedAt).toLocaleString(undefined, { dateStyle: 'medium', timeStyle });
}
