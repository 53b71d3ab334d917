import { Thread } from '../../engine/threads/thread';
import type { OriginFileProtocol } from './origin-file-messages';
import { type NewFile, type OriginPart, replaceInThread } from './thread-file';

/** How long what seems to be of no use stays: another tab may be about to write what needs it. */
const orphanAgeMs = 600_000;

/** Whether this browser gives the page files of its own, in which copies survive a crash. */
export function canWriteOriginFiles(): boolean {
  return typeof navigator.storage?.getDirectory === 'function';
}

/** Until the new file is closed, the old one of that name stands. */
export async function writeOriginFile(
  folder: FileSystemDirectoryHandle,
  name: string,
  fill: (file: Pick<NewFile, 'write'>) => Promise<void>,
): Promise<void> {
  const file = await openNewFile(folder, name);
  try {
    await fill(file);
    await file.close();
  } catch (error) {
    await file.abort().catch(() => {});
    throw error;
  }
}

async function openNewFile(folder: FileSystemDirectoryHandle, name: string): Promise<NewFile> {
  const { prototype } = FileSystemFileHandle;
  if ('createWritable' in prototype) {
    const stream = await (await folder.getFileHandle(name, { create: true })).createWritable();
    return {
      write: (part) => stream.write(withoutSurroundings(part)),
      close: () => stream.close(),
      abort: () => stream.abort(),
    };
  }
  return 'createSyncAccessHandle' in prototype
    ? replaceInThread(folder, name)
    : replaceThroughThread(folder, name);
}

/** WebKit writes the whole buffer that a view lies in. */
function withoutSurroundings(part: OriginPart): OriginPart {
  const isPart = ArrayBuffer.isView(part) && part.byteLength < part.buffer.byteLength;
  return isPart ? new Uint8Array(part.buffer, part.byteOffset, part.byteLength).slice() : part;
}

/** Safari before 26 lets only threads write. */
async function replaceThroughThread(folder: FileSystemDirectoryHandle, name: string): Promise<NewFile> {
  const path = (await (await navigator.storage.getDirectory()).resolve(folder)) ?? [];
  const { default: OriginFileWorker } = await import('./origin-file-worker?worker&inline');
  const thread = new Thread<OriginFileProtocol>(() => new OriginFileWorker());
  const run = async (request: OriginFileProtocol['request']) => void (await thread.run(request));
  await run({ type: 'open', path, name });
  return {
    write: (part) => run({ type: 'write', part }),
    close: () => run({ type: 'close' }).finally(() => thread.end()),
    abort: () => run({ type: 'abort' }).finally(() => thread.end()),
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
