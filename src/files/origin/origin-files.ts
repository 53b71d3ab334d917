import { Thread } from '../../engine/threads/thread';
import { transfer } from '../../engine/threads/thread-protocol';
import type { OriginFileProtocol } from './origin-file-messages';
import OriginFileWorker from './origin-file-worker?worker&inline';
import { arraysOf, layOut, type OriginPart } from './origin-part';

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

interface NewOriginFile extends OriginFile {
  close(): Promise<unknown>;
  abort(): Promise<unknown>;
}

/** Until all of the new file is there, the old one of that name stands. */
export async function writeOriginFile(
  folder: FileSystemDirectoryHandle,
  name: string,
  fill: (file: OriginFile) => Promise<unknown>,
): Promise<void> {
  const file = await openThroughThread(folder, name).catch((error) => openStream(folder, name, error));
  try {
    await fill(file);
    await file.close();
  } catch (error) {
    await file.abort().catch(() => {});
    throw error;
  }
}

/** Stays for the next file: it takes longer to start than to write most of them. */
const thread = new Thread<OriginFileProtocol>(() => new OriginFileWorker());
let fileCount = 0;

/** Many times faster than the page itself, which has to send each piece through the browser. */
async function openThroughThread(folder: FileSystemDirectoryHandle, name: string): Promise<NewOriginFile> {
  const path = (await (await navigator.storage.getDirectory()).resolve(folder)) ?? [];
  const file = ++fileCount;
  await thread.run({ type: 'open', file, path, name });
  return {
    async write<Part extends OriginPart>(part: Part) {
      const written = await thread.run(transfer({ type: 'write', file, part }, arraysOf(part)));
      return written!.part as Part;
    },
    close: () => thread.run({ type: 'close', file }),
    abort: () => thread.run({ type: 'abort', file }),
  };
}

/** WebKit on Linux lets no thread write. */
async function openStream(
  folder: FileSystemDirectoryHandle,
  name: string,
  refusal: unknown,
): Promise<NewOriginFile> {
  if (!('createWritable' in FileSystemFileHandle.prototype)) throw refusal;
  const stream = await (await folder.getFileHandle(name, { create: true })).createWritable();
  return {
    async write(part) {
      const content = layOut(part);
      // It writes the whole buffer that a view lies in.
      await stream.write(typeof content === 'string' ? content : content.slice());
      return part;
    },
    close: () => stream.close(),
    abort: () => stream.abort(),
  };
}

/** Whether a file that nothing refers to can go. One that somebody holds, or has removed, cannot. */
export async function isOrphan(handle: FileSystemFileHandle): Promise<boolean> {
  try {
    return Date.now() - (await handle.getFile()).lastModified > orphanAgeMs;
  } catch {
    return false;
  }
}
