/** A new file that replaces an existing one of the same name when it is closed. */
export interface ReplacementFile {
  /** Appends to the file. */
  write(part: string | Uint8Array<ArrayBuffer>): void;
  close(): Promise<void>;
  abort(): Promise<void>;
}

/** A `FileSystemSyncAccessHandle`, which only threads have. The types of the page lack it. */
export interface SyncAccessHandle {
  /** Returns the number of bytes written, which is lower if the disk is full. */
  write(bytes: Uint8Array, options: { at: number }): number;
  truncate(length: number): void;
  /** Returns once all data is on the disk. */
  flush(): void;
  close(): void;
}

interface SyncFileHandle extends FileSystemFileHandle {
  createSyncAccessHandle(): Promise<SyncAccessHandle>;
  move(folder: FileSystemDirectoryHandle, name: string): Promise<void>;
}

/** Opens a file for synchronous writing. That locks it: it can't be written or deleted elsewhere. */
export async function openSyncAccess(
  folder: FileSystemDirectoryHandle,
  name: string,
): Promise<SyncAccessHandle> {
  const handle = await openHandle(folder, name);
  try {
    return await handle.createSyncAccessHandle();
  } catch (error) {
    // Only deletes an empty file: another one is locked by a crashed thread, and contains a take.
    const isEmpty = await handle.getFile().then(
      ({ size }) => size === 0,
      () => false,
    );
    if (isEmpty) await folder.removeEntry(name).catch(() => {});
    throw error;
  }
}

export function writeAll(file: SyncAccessHandle, bytes: Uint8Array, at: number): void {
  if (file.write(bytes, { at }) < bytes.length)
    throw new DOMException('The disk is full.', 'QuotaExceededError');
}

/** Closes a file. Rejects if the browser has evicted it, since `close` would then never return in Chromium. */
export async function closeFile(
  folder: FileSystemDirectoryHandle,
  name: string,
  file: SyncAccessHandle,
): Promise<void> {
  await folder.getFileHandle(name);
  file.close();
}

/** Writes a temporary file, and renames it to replace the old one when it is closed. */
export async function createReplacement(
  folder: FileSystemDirectoryHandle,
  name: string,
): Promise<ReplacementFile> {
  const newName = `${name}.new`;
  const file = await openSyncAccess(folder, newName);
  file.truncate(0);
  let at = 0;
  return {
    write(part) {
      const bytes = typeof part === 'string' ? new TextEncoder().encode(part) : part;
      writeAll(file, bytes, at);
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

/** Writes or replaces a text file atomically. */
export async function writeText(
  folder: FileSystemDirectoryHandle,
  name: string,
  text: string,
): Promise<void> {
  const file = await createReplacement(folder, name);
  try {
    file.write(text);
    await file.close();
  } catch (error) {
    await file.abort().catch(() => {});
    throw error;
  }
}

async function openHandle(folder: FileSystemDirectoryHandle, name: string): Promise<SyncFileHandle> {
  return (await folder.getFileHandle(name, { create: true })) as SyncFileHandle;
}
