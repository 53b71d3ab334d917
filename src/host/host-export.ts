import { callHost } from './host-requests';
import { offerDownload } from './offer-download';
import { texts } from './texts';

/** The maximum size of an export to the host. */
export const maxExportBytes = 256 * 1024 * 1024;

/** Encoded in base64 inside a message, a chunk stays below the maximum length of a message. */
const chunkBytes = 65_536;

interface ExportControls {
  /** Cancels the export, even if the host doesn't respond. */
  signal?: AbortSignal;
  onProgress?(fraction: number): void;
}

/**
 * Exports a file to the Android host in chunks. Resolves when the host has stored it. Without a host, it becomes a
 * download.
 */
export async function exportBlob(
  data: unknown,
  name: string,
  { signal, onProgress }: ExportControls = {},
): Promise<unknown> {
  const file = data instanceof Blob ? data : new Blob([data as BlobPart]);
  if (file.size > maxExportBytes) throw new Error(texts.exportTooLarge);
  if (!globalThis.FabrinHost) {
    offerDownload(file, name);
    return { browserDownload: true };
  }
  signal?.throwIfAborted();
  const token = crypto.randomUUID();
  const mime = file.type || 'application/octet-stream';
  const cancelled = new Promise<never>((_, reject) => {
    signal?.addEventListener('abort', () => reject(signal.reason));
  });
  const request = (action: string, payload?: object) =>
    Promise.race([callHost(action, { token, ...payload }), cancelled]);
  let isStarted = false;
  try {
    await request('exportStart', { name, mime, size: file.size });
    isStarted = true;
    for (let start = 0; start < file.size; start += chunkBytes) {
      const chunk = file.slice(start, start + chunkBytes);
      await request('exportChunk', { data: await toBase64(chunk) });
      onProgress?.((start + chunk.size) / file.size);
    }
    return await request('exportFinish');
  } catch (error) {
    if (isStarted || signal?.aborted) callHost('exportAbort', { token }).catch(() => {});
    throw error;
  }
}

function toBase64(data: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onerror = () => reject(reader.error);
    reader.onload = () => resolve((reader.result as string).split('base64,')[1]);
    reader.readAsDataURL(data);
  });
}
