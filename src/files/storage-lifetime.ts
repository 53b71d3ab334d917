import type { App } from '../core/app';
import { dismissNotice, isNoticeDismissed } from '../core/one-time-notice';
import { keepsFilesInBrowser } from '../core/storage-place';
import { hasOriginFiles } from './origin/origin-folder';

const privateText =
  'This is a private window: what you save here is gone when it closes. Download your work to keep it.';
const unusedText =
  "This browser may delete what you save here if you don't open Quavelle for a week. Download your work to keep it.";

const unusedNotice = 'unusedFiles';

let checked = false;

/**
 * Warns if the browser will delete what is saved in it: once per page in private windows, otherwise once for as long as
 * it keeps the settings. Firefox and Safari deny access to the origin private file system in private windows. Those of
 * Chromium can't be detected.
 */
export async function warnOfStorageLifetime(app: App): Promise<void> {
  if (checked || !keepsFilesInBrowser() || !navigator.storage?.getDirectory) return;
  checked = true;
  if (!(await hasOriginFiles())) app.notify(privateText, { warning: true });
  else if ((await deletesUnusedSites()) && !isNoticeDismissed(app.prefs, unusedNotice)) {
    app.notify(unusedText, { warning: true });
    dismissNotice(app.prefs, unusedNotice);
  }
}

/**
 * Safari deletes the storage of sites that weren't used on the last 7 to 30 days of browsing. It only grants persistent
 * storage to sites that are exempt, such as web apps in the Dock.
 */
async function deletesUnusedSites(): Promise<boolean> {
  return navigator.vendor.startsWith('Apple') && !(await navigator.storage.persist?.().catch(() => false));
}
