import type { App } from '../core/app';
import { ombrixEnv, ombrixSdk } from './sdk';
import { closeDocuments } from './session-media';

/** Where the host asks before it closes the window: lets the user save, and keeps the window while a file stays open. */
export function hookWindowClose(app: App): void {
  const sdk = ombrixSdk();
  if (ombrixEnv() !== 'app') return;
  sdk?.ui.onWindowClose?.(async () => {
    await app.recorder?.stop();
    const changed = app.documents.filter(({ dirty }) => dirty);
    if (!(await closeDocuments(app, changed))) return;
    await app.autosave?.run();
    sdk.exit?.();
  });
}
