/** Whether the page gets files of its own. Old browsers have none, and private windows and blocked cookies refuse them. */
export async function hasOriginFiles(): Promise<boolean> {
  try {
    await navigator.storage.getDirectory();
    return true;
  } catch {
    return false;
  }
}

/** A folder among the page's own files, each part of its path inside the one before it. */
export async function openOriginFolder(...path: readonly string[]): Promise<FileSystemDirectoryHandle> {
  let folder = await navigator.storage.getDirectory();
  for (const name of path) folder = await folder.getDirectoryHandle(name, { create: true });
  return folder;
}
