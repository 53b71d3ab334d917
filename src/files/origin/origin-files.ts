import { Thread } from '../../engine/threads/thread';
import { transfer } from '../../engine/threads/thread-protocol';
import type { OriginFileProtocol } from './origin-file-messages';
import OriginFileWorker from './origin-file-worker?worker&inline';
import { arraysToTransfer, type OriginPart, toFileData } from './origin-part';

/** The age at which unreferenced files are deleted. Before that, another tab may be about to write a reference. */
const orphanAgeMs = 600_000;

/** Whether this browser has an origin private file system (OPFS), where copies survive a crash. */
export function canWriteOriginFiles(): boolean {
  return typeof navigator.storage?.getDirectory === 'function';
}

/** An open file in the origin private file system. */
export interface OriginFile {
  /** Appends to the file. Transfers arrays, and resolves with them for reuse. */
  write<Part extends OriginPart>(part: Part): Promise<Part>;
}

interface NewOriginFile extends OriginFile {
  close(): Promise<unknown>;
  abort(): Promise<unknown>;
}

/** Writes a file atomically: an existing file of that name is only replaced once the new one is complete. */
export async function writeOriginFile(
  folder: FileSystemDirectoryHandle,
  name: string,
  fill: (file: OriginFile) => Promise<unknown>,
): Promise<void> {
  const file = await openInThread(folder, name).catch((error) => openStream(folder, name, error));
  try {
    await fill(file);
    await file.close();
  } catch (error) {
    await file.abort().catch(() => {});
    throw error;
  }
}

/** Reused for all files, since starting a thread takes longer than writing most of them. */
const thread = new Thread<OriginFileProtocol>(() => new OriginFileWorker());
let fileCount = 0;

/**
 * Opens a file in a thread, where writing is many times faster: the page would have to send each block to the browser's
 * process.
 */
async function openInThread(folder: FileSystemDirectoryHandle, name: string): Promise<NewOriginFile> {
  const path = (await (await navigator.storage.getDirectory()).resolve(folder)) ?? [];
  const file = ++fileCount;
  await thread.run({ type: 'open', file, path, name });
  return {
    async write<Part extends OriginPart>(part: Part) {
      const written = await thread.run(transfer({ type: 'write', file, part }, arraysToTransfer(part)));
      return written!.part as Part;
    },
    close: () => thread.run({ type: 'close', file }),
    abort: () => thread.run({ type: 'abort', file }),
  };
}

/** Opens a file in the page, for WebKit on Linux, where threads can't write. */
async function openStream(
  folder: FileSystemDirectoryHandle,
  name: string,
  refusal: unknown,
): Promise<NewOriginFile> {
  if (!('createWritable' in FileSystemFileHandle.prototype)) throw refusal;
  const stream = await (await folder.getFileHandle(name, { create: true })).createWritable();
  return {
    async write(part) {
      const content = toFileData(part);
      // Copied, since the browser writes the whole buffer behind a view.
      await stream.write(typeof content === 'string' ? content : content.slice());
      return part;
    },
    close: () => stream.close(),
    abort: () => stream.abort(),
  };
}

/** Whether an unreferenced file is old enough to be deleted. False if it is locked or already deleted. */
export async function isOrphan(handle: FileSystemFileHandle): Promise<boolean> {
  try {
    return Date.now() - (await handle.getFile()).lastModified > orphanAgeMs;
  } catch {
    return false;
  }
}
