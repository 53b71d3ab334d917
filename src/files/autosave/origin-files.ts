/** How long what seems to be of no use stays: another tab may be about to write what needs it. */
const orphanAgeMs = 600_000;

/** Whether this browser gives the page files of its own, in which copies survive a crash. */
export function canWriteOriginFiles(): boolean {
  return 'createWritable' in (globalThis.FileSystemFileHandle?.prototype ?? {});
}

/** A folder among those files, each part of its path inside the one before it. */
export async function openOriginFolder(...path: readonly string[]): Promise<FileSystemDirectoryHandle> {
  let folder = await navigator.storage.getDirectory();
  for (const name of path) folder = await folder.getDirectoryHandle(name, { create: true });
  return folder;
}

/** Until the new file is closed, the old one of that name stands. */
export async function writeOriginFile(
  folder: FileSystemDirectoryHandle,
  name: string,
  fill: (file: FileSystemWritableFileStream) => Promise<void>,
): Promise<void> {
  const file = await (await folder.getFileHandle(name, { create: true })).createWritable();
  try {
    await fill(file);
    await file.close();
  } catch (error) {
    await file.abort().catch(() => {});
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
