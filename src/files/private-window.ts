import type { App } from '../core/app';
import { keepsFilesInBrowser } from '../core/storage-place';
import { hasOriginFiles } from './origin/origin-folder';

const message =
  'This is a private window: what you save here is gone when it closes. Download your work to keep it.';

let warned = false;

/**
 * Warns once per page that a private window deletes its storage when it closes. Firefox and Safari can be detected,
 * since they deny access to the origin private file system there. Chromium can't.
 */
export async function warnOfPrivateWindow(app: App): Promise<void> {
  if (warned || !keepsFilesInBrowser() || !navigator.storage?.getDirectory || (await hasOriginFiles()))
    return;
  warned = true;
  app.notify(message, { warning: true });
}
