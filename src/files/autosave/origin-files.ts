import { Thread } from '../../engine/threads/thread';
import { transfer } from '../../engine/threads/thread-protocol';
import { arraysOf, type OriginFileProtocol, type OriginPart } from './origin-file-messages';
import OriginFileWorker from './origin-file-worker?worker&inline';

/** How long what seems to be of no use stays: another tab may be about to write what needs it. */
const orphanAgeMs = 600_000;

/** Whether this browser gives the page files of its own, in which copies survive a crash. */
export function canWriteOriginFiles(): boolean {
  return typeof navigator.storage?.getDirectory === 'function';
}

/** A file that is being written. */
export interface OriginFile {
  /** Adds to its end. Takes arrays over, and resolves with those to fill again. */
  write<Part extends OriginPart>(part: Part): Promise<Part>;
}

/** Stays for the next file: it takes longer to start than to write most of them. */
const thread = new Thread<OriginFileProtocol>(() => new OriginFileWorker());
let fileCount = 0;

/**
 * Until all of the new file is there, the old one of that name stands. A thread writes it: many times faster than the page
 * can, which would send each piece through the browser.
 */
export async function writeOriginFile(
  folder: FileSystemDirectoryHandle,
  name: string,
  fill: (file: OriginFile) => Promise<unknown>,
): Promise<void> {
  const path = (await (await navigator.storage.getDirectory()).resolve(folder)) ?? [];
  const file = ++fileCount;
  const run = (request: OriginFileProtocol['request']) => thread.run(request);
  await run({ type: 'open', file, path, name });
  try {
    await fill({
      async write<Part extends OriginPart>(part: Part) {
        const written = await run(transfer({ type: 'write', file, part }, arraysOf(part)));
        return written!.part as Part;
      },
    });
    await run({ type: 'close', file });
  } catch (error) {
    await run({ type: 'abort', file }).catch(() => {});
    throw error;
  }
}

/** Whether a file that nothing refers to can go. One that somebody holds, or has removed, cannot. */
export async function isOrphan(handle: FileSystemFileHandle): Promise<boolean> {
  try {
    return Date.now() - (await handle.getFile()).lastModified > orphanAgeMs;
  } catch {
    return false;
  }
}
