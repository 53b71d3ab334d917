/** A file that takes the place of the one of its name when it is closed. */
export interface NewFile {
  /** Adds to its end. */
  write(part: string | Uint8Array<ArrayBuffer>): void;
  close(): Promise<void>;
  abort(): Promise<void>;
}

/** A file that a thread writes in place. The page's types know nothing of it. */
export interface ThreadFile {
  /** Returns how many of the bytes there was room for. */
  write(bytes: Uint8Array, options: { at: number }): number;
  truncate(length: number): void;
  /** Has all of it on the disk when it returns. */
  flush(): void;
  close(): void;
}

interface ThreadFileHandle extends FileSystemFileHandle {
  createSyncAccessHandle(): Promise<ThreadFile>;
  move(folder: FileSystemDirectoryHandle, name: string): Promise<void>;
}

/** While it is open, nobody else can write or remove it. */
export async function openThreadFile(folder: FileSystemDirectoryHandle, name: string): Promise<ThreadFile> {
  const handle = await openHandle(folder, name);
  try {
    return await handle.createSyncAccessHandle();
  } catch (error) {
    // A take that goes on after its thread has crashed is in it, and stays.
    const isEmpty = await handle.getFile().then(
      ({ size }) => size === 0,
      () => false,
    );
    if (isEmpty) await folder.removeEntry(name).catch(() => {});
    throw error;
  }
}

export function writeWhole(file: ThreadFile, bytes: Uint8Array, at: number): void {
  if (file.write(bytes, { at }) < bytes.length)
    throw new DOMException('The disk is full.', 'QuotaExceededError');
}

/** Fails where the browser has cleared all that is stored: Chromium never comes back from closing a file then. */
export async function closeFile(
  folder: FileSystemDirectoryHandle,
  name: string,
  file: ThreadFile,
): Promise<void> {
  await folder.getFileHandle(name);
  file.close();
}

/** Writes a file beside the old one and moves it there once it is whole. */
export async function replaceInThread(folder: FileSystemDirectoryHandle, name: string): Promise<NewFile> {
  const newName = `${name}.new`;
  const file = await openThreadFile(folder, newName);
  file.truncate(0);
  let at = 0;
  return {
    write(part) {
      const bytes = typeof part === 'string' ? new TextEncoder().encode(part) : part;
      writeWhole(file, bytes, at);
      at += bytes.length;
    },
    async close() {
      file.flush();
      await closeFile(folder, newName, file);
      await (await openHandle(folder, newName)).move(folder, name);
    },
    async abort() {
      await closeFile(folder, newName, file);
      await folder.removeEntry(newName);
    },
  };
}

/** Replaces a file by a text. */
export async function writeText(
  folder: FileSystemDirectoryHandle,
  name: string,
  text: string,
): Promise<void> {
  const file = await replaceInThread(folder, name);
  try {
    file.write(text);
    await file.close();
  } catch (error) {
    await file.abort().catch(() => {});
    throw error;
  }
}

async function openHandle(folder: FileSystemDirectoryHandle, name: string): Promise<ThreadFileHandle> {
  return (await folder.getFileHandle(name, { create: true })) as ThreadFileHandle;
}
