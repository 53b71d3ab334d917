import type { App } from '../core/app';
import { showDialog } from '../core/ui/dialog';
import { buildElement } from '../core/ui/element';
import { markMissingFiles } from './replaced-files';
import { ombrixSdk } from './sdk';

let wasRequested = false;

/**
 * Requests persistent storage once per page, which the browser doesn't evict when the disk is nearly full. Some
 * browsers ask the user.
 */
export function requestPersistentStorage(): void {
  if (wasRequested) return;
  wasRequested = true;
  navigator.storage?.persist?.().catch(() => {});
}

const clearedText =
  'The browser has deleted everything that was saved in it, as it does when the disk is nearly full. What is open here is still whole: download it to keep it.';

/** Shows a dialog when the browser has evicted the stored files while the page is open. */
export function watchClearedStorage(app: App): void {
  ombrixSdk()?.fs.whenCleared?.(() => {
    void markMissingFiles(app);
    void showDialog({ title: 'Saved Files Are Gone', body: buildElement('p', clearedText) });
  });
}
