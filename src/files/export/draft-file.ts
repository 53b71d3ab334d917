import type { Draft } from '../formats/byte-sink';
import { openOriginFolder } from '../origin/origin-folder';
import { closeFile, openSyncAccess } from '../origin/sync-file';

export const openDrafts = () => openOriginFolder('quavelle-drafts');

/** A draft on the disk. Threads only: no page writes there without a copy of each piece in the memory. */
export async function openDraft(name: string): Promise<Draft> {
  const folder = await openDrafts();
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
