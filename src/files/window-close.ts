import type { App } from '../core/app';
import { ombrixEnv, ombrixSdk } from './sdk';
import { closeDocuments } from './session-media';

/**
 * If the host asks before it closes the window, offers to save, and keeps the window open while a document stays open.
 */
export function hookWindowClose(app: App): void {
  const sdk = ombrixSdk();
  if (ombrixEnv() !== 'app') return;
  sdk?.ui.onWindowClose?.(async () => {
    await app.recorder?.stop();
    const changed = app.documents.filter(({ hasUnsavedChanges }) => hasUnsavedChanges);
    if (!(await closeDocuments(app, changed))) return;
    await app.autosave?.run();
    sdk.exit?.();
  });
}
