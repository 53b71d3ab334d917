import type { App } from '../core/app';
import type { AppDocument } from '../core/documents/document';
import { wasRecentlyFull } from '../core/free-storage';
import { showDialog } from '../core/ui/dialog';
import { buildElement } from '../core/ui/element';

/**
 * Whether a download counts as saved. Browsers don't report whether it has failed, as on a full disk, or was cancelled
 * in their own dialog, so the user is asked to check it if the disk may be full or the document is about to close.
 */
export async function confirmDownload(app: App, document: AppDocument, name: string): Promise<boolean> {
  if (globalThis.FabrinHost) return true;
  if (wasRecentlyFull()) {
    app.notify(`The disk may be full. Check the download of ${name}, which still counts as unsaved.`);
    return false;
  }
  if (!app.isClosing(document)) return true;
  // The safe choice is the last button, since a second press of Save, by key or by tap, may land on it.
  const answer = await showDialog({
    title: 'Close the File?',
    body: buildElement(
      'p.dialog-message',
      `Check that "${name}" has been downloaded. Otherwise, your changes are lost.`,
    ),
    buttons: [
      { label: 'Close File', value: true, danger: true },
      { label: 'Keep Open', value: false, primary: true },
    ],
  });
  return answer === true;
}
