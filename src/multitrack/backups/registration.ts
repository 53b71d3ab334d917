import type { App } from '../../core/app';
import { getTabId } from '../../core/live-tabs';
import { canWriteOriginFiles } from '../../files/origin/origin-files';
import { SessionBackup } from './session-backup';
import { BackupStore } from './store';

export function registerSessionBackups(app: App): void {
  if (canWriteOriginFiles()) app.sessionBackup = new SessionBackup(app, new BackupStore(), getTabId());
  app.commands.register({
    id: 'file.restoreBackup',
    label: 'Restore Session Backup...',
    enabled: ({ sessionBackup }) => sessionBackup,
    once: true,
    async run({ sessionBackup: backups }) {
      const { showRestoreBackupDialog } = await import('./dialogs');
      await backups!.withoutDeletion(() => showRestoreBackupDialog(app, backups!));
    },
  });
}

/** The keys of autosaved takes that session backups restore on their tracks. */
export async function takesInBackups(app: App): Promise<ReadonlySet<string>> {
  const manifests = (await app.sessionBackup?.check()) ?? [];
  return new Set(manifests.flatMap(({ sources = [] }) => sources.flatMap(({ takes = [] }) => takes)));
}

/** Offers the sessions that were left unsaved by an earlier page. */
export async function offerSessionBackups(app: App): Promise<void> {
  const manifests = (await app.sessionBackup?.check()) ?? [];
  if (manifests.length === 0) return;
  const { showRestoreSessionsDialog } = await import('./dialogs');
  await showRestoreSessionsDialog(app, app.sessionBackup!, manifests);
}
