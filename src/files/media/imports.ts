import type { App } from '../../core/app';
import { importsFolder } from '../../core/storage-place';
import type { CloudItem } from '../../host/sdk';
import { isFolderItem, listCloudFolder, ombrixSdk } from '../sdk';

/** Imports are evicted when less than this fraction of the storage is free. */
const minFreeShare = 0.15;

/** Imports are also evicted when the storage contains more bytes than this, since some browsers report no quota. */
const maxStoredBytes = 2 ** 30;

/** Copies younger than a day are kept: they may still be opening, here or in another tab. */
const minAgeMs = 24 * 60 * 60 * 1000;

export async function listImports(): Promise<CloudItem[]> {
  const folders = await listCloudFolder(importsFolder).catch(() => []);
  const contents = await Promise.all(
    folders.filter(isFolderItem).map(({ path }) => listCloudFolder(path).catch(() => [])),
  );
  return contents.flat().filter((item) => !isFolderItem(item));
}

/**
 * Evicts copies of imported files when the storage is nearly full, the oldest first. Keeps those that contain saved
 * edits, are open, or are listed in File > Open Recent.
 */
export async function evictImports(app: App): Promise<number> {
  const { fs } = ombrixSdk() ?? {};
  if (!fs?.discard || !(await isStorageLow())) return 0;
  let removed = 0;
  /** Browsers report deleted bytes as used until they have cleaned up. */
  let freed = 0;
  for (const copy of await evictableImports(app)) {
    if (!(await isStorageLow(freed))) break;
    // A copy that was deleted and then saved again looks unedited, but it contains a `Blob` and not the original
    // `File`.
    if (!((await fs.read(copy.path)) instanceof File)) continue;
    // Deletes the folder with its only file.
    await fs.discard(copy.path.slice(0, copy.path.lastIndexOf('/')));
    removed++;
    freed += copy.size ?? 0;
  }
  return removed;
}

/** Returns the imported copies that can be deleted, the oldest first. */
export async function evictableImports({ documents, prefs }: App): Promise<CloudItem[]> {
  const needed = new Set([
    ...documents.map(({ source }) => source.path),
    ...prefs.get('recent').map((entry) => (entry as { path?: string }).path),
  ]);
  const time = ({ created }: CloudItem) => Number(new Date(created ?? 0));
  const copies = await listImports();
  return copies
    .filter(({ path, created, modified }) => !needed.has(path) && created && created === modified)
    .filter((copy) => time(copy) < Date.now() - minAgeMs)
    .sort((a, b) => time(a) - time(b));
}

async function isStorageLow(freed = 0): Promise<boolean> {
  const { usage = 0, quota = 0 } = (await navigator.storage?.estimate?.()) ?? {};
  const used = usage - freed;
  return used > maxStoredBytes || (quota > 0 && quota - used < minFreeShare * quota);
}
