import type { App } from '../core/app';
import { keepsFilesInBrowser } from '../core/storage-place';
import { hasOriginFiles } from './origin/origin-folder';

const message =
  'This is a private window: what you save here is gone when it closes. Download your work to keep it.';

let warned = false;

/**
 * Says once a page that a private window forgets what is stored in it. Firefox and Safari tell theirs by refusing the page
 * files of its own; Chromium does not tell.
 */
export async function warnOfPrivateWindow(app: App): Promise<void> {
  if (warned || !keepsFilesInBrowser() || !navigator.storage?.getDirectory || (await hasOriginFiles()))
    return;
  warned = true;
  app.notify(message, { warning: true });
}
