import { usableStorage } from '../../core/free-storage';
import { isOrphan } from '../origin/origin-files';
import { hasOriginFiles } from '../origin/origin-folder';
import { getTab, liveTabs } from '../origin/tab-lock';
import { openDrafts } from './draft-file';
import { storageCopies } from './storage-copies';

/** Below this, a file may as well lie in the memory. */
const smallestBytes = 2 ** 20;

/** Long enough for any browser to have copied a download. */
const downloadMs = 600_000;

/** The drafts that files lie in. */
const draftNames = new WeakMap<Blob, string>();
const forgotten = new FinalizationRegistry<string>((name) => void removeDraft(name, downloadMs));
let count = 0;

/**
 * Names a draft: a file of the page's own in which a thread puts a long file together. It takes no memory, but for a while
 * the room that the storage needs, too. Null where there is no such room, or nothing but memory behind it.
 */
export async function claimDraft(bytes: number): Promise<string | null> {
  const hasRoom = bytes >= smallestBytes && 2 * bytes < (await usableStorage());
  return hasRoom && (await storageCopies()) ? `${getTab()}-${++count}` : null;
}

/** Keeps a draft for as long as the page holds the file that lies in it, and the browser may still copy that. */
export function keepDraft(file: Blob, name: string): void {
  draftNames.set(file, name);
  forgotten.register(file, name);
}

/** Frees what a file that was stored took before. It cannot be read any more. */
export function dropDraft(file: Blob): void {
  const name = draftNames.get(file);
  if (name) void removeDraft(name);
}

/** A thread that was ended lets go of its file a moment later. */
export async function removeDraft(name: string, afterMs = 0): Promise<void> {
  if (afterMs > 0) await new Promise((resolve) => setTimeout(resolve, afterMs));
  await (await openDrafts()).removeEntry(name).catch(() => {});
}

/** Removes what earlier pages have left behind. */
export async function removeOldDrafts(): Promise<void> {
  if (!(await hasOriginFiles())) return;
  const folder = await openDrafts();
  const live = await liveTabs(getTab());
  for await (const handle of folder.values()) {
    const [tab] = handle.name.split('-');
    if (!live.has(tab) && (await isOrphan(handle as FileSystemFileHandle)))
      await folder.removeEntry(handle.name).catch(() => {});
  }
}
