import { askHost } from './host-requests';
import { offerDownload } from './offer-download';
import { texts } from './texts';

/** The most that the host takes in one export. */
export const largestExportBytes = 256 * 1024 * 1024;

/** In base64 and with what stands around it, this stays below the longest text that the port carries. */
const chunkBytes = 65_536;

interface ExportControls {
  /** Calls the export off, also while the host does not answer. */
  signal?: AbortSignal;
  onProgress?(fraction: number): void;
}

/**
 * Hands a file to the Android host, piece by piece, and resolves once the host has stored it. Without a host
 * it becomes a download.
 */
export async function exportBlob(
  data: unknown,
  name: string,
  { signal, onProgress }: ExportControls = {},
): Promise<unknown> {
  const file = data instanceof Blob ? data : new Blob([data as BlobPart]);
  if (file.size > largestExportBytes) throw new Error(texts.exportTooLarge);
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
  const ask = (action: string, payload?: object) =>
    Promise.race([askHost(action, { token, ...payload }), cancelled]);
  let isStarted = false;
  try {
    await ask('exportStart', { name, mime, size: file.size });
    isStarted = true;
    for (let start = 0; start < file.size; start += chunkBytes) {
      const chunk = file.slice(start, start + chunkBytes);
      await ask('exportChunk', { data: await toBase64(chunk) });
      onProgress?.((start + chunk.size) / file.size);
    }
    return await ask('exportFinish');
  } catch (error) {
    if (isStarted || signal?.aborted) askHost('exportAbort', { token }).catch(() => {});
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
