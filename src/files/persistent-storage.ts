import type { App } from '../core/app';
import { markLostFiles } from './replaced-files';
import { ombrixSdk } from './sdk';

let asked = false;

/** Asks the browser, once a page, never to clear what is stored here to make room. Some browsers ask the user in turn. */
export function keepStorage(): void {
  if (asked) return;
  asked = true;
  navigator.storage?.persist?.().catch(() => {});
}

/** Says when the browser has cleared what is stored here while the page is open. */
export function watchClearedStorage(app: App): void {
  ombrixSdk()?.fs.whenCleared?.(() => {
    void markLostFiles(app);
    const text =
      'The browser has deleted everything that was saved in it, as it does when the disk is nearly full.';
    app.notify(`${text} Download what is open here to keep it.`, { error: true });
  });
}
