import { offerDownload } from '../host/offer-download';
import { noteDownload } from './export/drafts';

/**
 * Hands a file to the user. Inside the Android app this waits until the host has stored it, and fails when
 * it could not; elsewhere the browser takes over at once.
 */
export async function downloadBlob(data: Blob, name: string): Promise<void> {
  if (globalThis.FabrinHost) return void (await globalThis.__fabrinSDK!.exportBlob(data, name));
  noteDownload();
  offerDownload(data, name);
}
