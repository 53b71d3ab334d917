import type { App } from '../core/app';
import { showDialog } from '../core/ui/dialog';
import { buildElement } from '../core/ui/element';
import { markLostFiles } from './replaced-files';
import { ombrixSdk } from './sdk';

let asked = false;

/** Asks the browser, once a page, never to clear what is stored here to make room. Some browsers ask the user in turn. */
export function keepStorage(): void {
  if (asked) return;
  asked = true;
  navigator.storage?.persist?.().catch(() => {});
}

const clearedText =
  'The browser has deleted everything that was saved in it, as it does when the disk is nearly full. What is open here is still whole: download it to keep it.';

/** Says when the browser has cleared what is stored here while the page is open. Nobody may miss that. */
export function watchClearedStorage(app: App): void {
  ombrixSdk()?.fs.whenCleared?.(() => {
    void markLostFiles(app);
    void showDialog({ title: 'Saved Files Are Gone', body: buildElement('p', clearedText) });
  });
}
