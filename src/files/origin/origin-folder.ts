/**
 * Whether the origin private file system is accessible. Old browsers lack it, and private windows and blocked cookies
 * deny access.
 */
export async function hasOriginFiles(): Promise<boolean> {
  try {
    await navigator.storage.getDirectory();
    return true;
  } catch {
    return false;
  }
}

/** Opens or creates a nested folder in the origin private file system. */
export async function openOriginFolder(...path: readonly string[]): Promise<FileSystemDirectoryHandle> {
  let folder = await navigator.storage.getDirectory();
  for (const name of path) folder = await folder.getDirectoryHandle(name, { create: true });
  return folder;
}
