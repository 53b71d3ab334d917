import { runWithProgress } from '../core/ui/progress';
import { offerDownload } from '../host/offer-download';
import { texts } from '../host/texts';
import { noteDownload } from './export/drafts';

/**
 * Hands a file to the user. Inside the Android app this waits until the host has stored it, and fails when
 * it could not or the user cancels; elsewhere the browser takes over at once.
 */
export async function downloadBlob(data: Blob, name: string): Promise<void> {
  if (globalThis.FabrinHost) {
    await runWithProgress(
      `Saving ${name}`,
      (signal, onProgress) => globalThis.__fabrinSDK!.exportBlob(data, name, { signal, onProgress }),
      { delay: 600, detail: texts.writing, allowsSave: true },
    );
    return;
  }
  noteDownload();
  offerDownload(data, name);
}
