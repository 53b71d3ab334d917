import type { App } from '../../core/app';
import { importsFolder } from '../../core/storage-place';
import type { CloudItem } from '../../host/sdk';
import { isFolderItem, listCloudFolder, ombrixSdk } from '../sdk';

/** Below this share of the storage, copies that nobody needs make room. */
const leastFreeShare = 0.15;

/** So do they above this many bytes in the storage, since some browsers do not tell how much room there is. */
const mostStoredBytes = 2 ** 30;

/** Copies younger than a day may still be on their way into a document, here or in another tab. */
const youngMs = 24 * 60 * 60 * 1000;

export async function listImports(): Promise<CloudItem[]> {
  const folders = await listCloudFolder(importsFolder).catch(() => []);
  const contents = await Promise.all(
    folders.filter(isFolderItem).map(({ path }) => listCloudFolder(path).catch(() => [])),
  );
  return contents.flat().filter((item) => !isFolderItem(item));
}

/**
 * Removes copies of opened files when room runs short, the oldest first. Those that were saved to hold an edit that is
 * nowhere else; those and what is open, or at hand under Open Recent, stay.
 */
export async function makeRoomFromImports(app: App): Promise<number> {
  const { fs } = ombrixSdk() ?? {};
  if (!fs?.discard || !(await isShortOfRoom())) return 0;
  let removed = 0;
  /** Browsers count it only once they have cleared it away. */
  let freed = 0;
  for (const copy of await unneededImports(app)) {
    if (!(await isShortOfRoom(freed))) break;
    // A copy that had gone before it was saved to begins anew, but what it holds is no file of the device.
    if (!((await fs.read(copy.path)) instanceof File)) continue;
    // The folder goes with its only file.
    await fs.discard(copy.path.slice(0, copy.path.lastIndexOf('/')));
    removed++;
    freed += copy.size ?? 0;
  }
  return removed;
}

/** The oldest first. */
export async function unneededImports({ documents, prefs }: App): Promise<CloudItem[]> {
  const needed = new Set([
    ...documents.map(({ source }) => source.path),
    ...prefs.get('recent').map((entry) => (entry as { path?: string }).path),
  ]);
  const time = ({ created }: CloudItem) => Number(new Date(created ?? 0));
  const copies = await listImports();
  return copies
    .filter(({ path, created, modified }) => !needed.has(path) && created && created === modified)
    .filter((copy) => time(copy) < Date.now() - youngMs)
    .sort((a, b) => time(a) - time(b));
}

async function isShortOfRoom(freed = 0): Promise<boolean> {
  const { usage = 0, quota = 0 } = (await navigator.storage?.estimate?.()) ?? {};
  const used = usage - freed;
  return used > mostStoredBytes || (quota > 0 && quota - used < leastFreeShare * quota);
}
