import type { App } from '../../core/app';
import { getTabId } from '../../core/live-tabs';
import { canWriteOriginFiles } from '../../files/origin/origin-files';
import { SessionBackup } from './session-backup';
import { BackupStore } from './store';

/** Keeps backups of sessions as the settings say. */
export function registerSessionBackups(app: App): void {
  if (canWriteOriginFiles()) app.sessionBackup = new SessionBackup(app, new BackupStore(), getTabId());
  app.commands.register({
    id: 'file.restoreBackup',
    label: 'Restore Session Backup...',
    enabled: ({ sessionBackup }) => sessionBackup,
    once: true,
    async run({ sessionBackup: backups }) {
      const { showRestoreBackupDialog } = await import('./dialogs');
      await backups!.keepAll(() => showRestoreBackupDialog(app, backups!));
    },
  });
}

/** The autosaved takes that come back with those sessions, on their tracks. */
export async function takesInBackups(app: App): Promise<ReadonlySet<string>> {
  const manifests = (await app.sessionBackup?.check()) ?? [];
  return new Set(manifests.flatMap(({ sources = [] }) => sources.flatMap(({ takes = [] }) => takes)));
}

/** Offers the sessions that an earlier page has left unsaved. */
export async function offerSessionBackups(app: App): Promise<void> {
  const manifests = (await app.sessionBackup?.check()) ?? [];
  if (manifests.length === 0) return;
  const { showRestoreSessionsDialog } = await import('./dialogs');
  await showRestoreSessionsDialog(app, app.sessionBackup!, manifests);
}
