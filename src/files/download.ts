import { offerDownload } from '../host/offer-download';

/**
 * Hands a file to the user. Inside the Android app this waits until the host has stored it, and fails when
 * it could not; elsewhere the browser takes over at once.
 */
export async function downloadBlob(data: Blob, name: string): Promise<void> {
  if (globalThis.FabrinHost) await globalThis.__fabrinSDK!.exportBlob(data, name);
  else offerDownload(data, name);
}
