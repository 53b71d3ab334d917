import { runWithProgress } from '../core/ui/progress';
import { offerDownload } from '../host/offer-download';
import { texts } from '../host/texts';
import { rememberDownload } from './export/temp-files';

/**
 * Downloads a file. In the Android app this waits until the host has stored it, and rejects if that fails or the user
 * cancels. A browser's download can't be awaited.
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
  rememberDownload();
  offerDownload(data, name);
}
