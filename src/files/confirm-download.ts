import type { App } from '../core/app';
import { wasRecentlyFull } from '../core/free-storage';

/**
 * Whether a download counts as saved. Not if the disk may be full: then it fails as well, which browsers don't report,
 * so the user is asked to check it.
 */
export function confirmDownload(app: App, name: string): boolean {
  if (globalThis.FabrinHost || !wasRecentlyFull()) return true;
  app.notify(`The disk may be full. Check the download of ${name}, which still counts as unsaved.`);
  return false;
}
