import type { App } from '../../core/app';
import { getTabId } from '../../core/live-tabs';
import { deleteOldTempFiles } from '../export/temp-files';
import { canWriteOriginFiles } from '../origin/origin-files';
import { Autosave } from './autosave';
import { withRecoveryLock } from './recovery-claims';
import { AutosaveStore } from './store';

/** The delay before the recovery dialog opens, so that the window has finished loading. */
const offerDelayMs = 600;

/** The recovery dialog that opens automatically. */
let firstOffer: Promise<unknown> | undefined;

/** Registers autosave, and starts or stops it when the settings change. */
export function registerAutosave(app: App): void {
  const { prefs } = app;
  const tab = getTabId();
  const interval = () => prefs.get('autosaveInterval') * 1000;
  const start = () => {
    if (app.autosave) app.autosave.start();
    else if (canWriteOriginFiles()) app.autosave = new Autosave(app, new AutosaveStore(), tab, interval());
  };
  if (prefs.get('autosave')) start();
  prefs.on('change', (key) => {
    if (key === 'autosave' && prefs.get('autosave')) start();
    else if (key === 'autosave') app.autosave?.stop();
    else if (key === 'autosaveInterval' && app.autosave) app.autosave.interval = interval();
  });
  app.commands.register({
    id: 'file.recover',
    label: 'Recover Unsaved Files...',
    enabled: ({ autosave }) => autosave,
    async run() {
      await firstOffer;
      if ((await withRecoveryLock(() => offerAutosavedFiles(app))) === false)
        app.notify('There are no autosaved files to recover.');
    },
  });
}

/** Offers to recover unsaved files of closed pages, and then their sessions. */
export async function offerRecovery(app: App): Promise<void> {
  await new Promise((resolve) => setTimeout(resolve, offerDelayMs));
  firstOffer = withRecoveryLock(async () => {
    await offerAutosavedFiles(app, await app.multitrack?.takesInBackups());
    await app.multitrack?.offerBackups();
  });
  await firstOffer;
  await deleteOldTempFiles().catch(() => {});
}

/** Returns false if there is nothing to recover. Skips copies in `others`, which are recovered with their sessions. */
async function offerAutosavedFiles(app: App, others: ReadonlySet<string> = new Set()): Promise<boolean> {
  const records = ((await app.autosave?.check()) ?? []).filter(({ key }) => !others.has(key));
  if (records.length === 0) return false;
  const { showRecoverDialog } = await import('./recover-dialog');
  await showRecoverDialog(app, app.autosave!, records);
  return true;
}
