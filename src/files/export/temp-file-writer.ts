import type { TempFile } from '../formats/byte-sink';
import { openOriginFolder } from '../origin/origin-folder';
import { closeFile, openSyncAccess } from '../origin/sync-file';

export const openTempFolder = () => openOriginFolder('quavelle-drafts');

/**
 * Opens a temporary file in the origin private file system. For threads only: the page would need a copy of each block
 * in memory to write there.
 */
export async function openTempFile(name: string): Promise<TempFile> {
  const folder = await openTempFolder();
  const file = await openSyncAccess(folder, name);
  let length = 0;
  let isFull = false;
  return {
    append(bytes) {
      try {
        isFull ||= file.write(bytes, { at: length }) < bytes.length;
      } catch {
        isFull = true;
      }
      if (!isFull) length += bytes.length;
      return !isFull;
    },
    async finish() {
      await closeFile(folder, name, file);
      const written = await (await folder.getFileHandle(name)).getFile();
      return written.slice(0, length);
    },
  };
}
