import type { App } from '../../core/app';
import { getTabId } from '../../core/live-tabs';
import { removeOldDrafts } from '../export/drafts';
import { canWriteOriginFiles } from '../origin/origin-files';
import { Autosave } from './autosave';
import { offerAlone } from './recovery-claims';
import { AutosaveStore } from './store';

/** Lets the window come to rest before it asks anything. */
const offerAfterMs = 600;

/** The offer that comes by itself. */
let firstOffer: Promise<unknown> | undefined;

/** Starts autosave as the settings say. */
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
      if ((await offerAlone(() => offerCopies(app))) === false)
        app.notify('There are no autosaved files to recover.');
    },
  });
}

/** Offers what an earlier page has left: first its files, then its sessions. */
export async function offerUnsaved(app: App): Promise<void> {
  await new Promise((resolve) => setTimeout(resolve, offerAfterMs));
  firstOffer = offerAlone(async () => {
    await offerCopies(app, await app.multitrack?.takesInBackups());
    await app.multitrack?.offerBackups();
  });
  await firstOffer;
  await removeOldDrafts().catch(() => {});
}

/** False when there is nothing to recover but what comes back in another way. */
async function offerCopies(app: App, others: ReadonlySet<string> = new Set()): Promise<boolean> {
  const records = ((await app.autosave?.check()) ?? []).filter(({ key }) => !others.has(key));
  if (records.length === 0) return false;
  const { showRecoverDialog } = await import('./recover-dialog');
  await showRecoverDialog(app, app.autosave!, records);
  return true;
}
