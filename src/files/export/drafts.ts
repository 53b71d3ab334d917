import { backupQuota, wasRecentlyFull } from '../../core/free-storage';
import { getTabId, liveTabs } from '../../core/live-tabs';
import { hasOriginFiles } from '../origin/origin-folder';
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
  if (bytes < smallestBytes || wasRecentlyFull()) return null;
  const hasRoom = 2 * bytes < (await backupQuota());
  return hasRoom && (await storageCopies()) ? `${getTabId()}-${++count}` : null;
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

const downloadKey = 'quavelle:last-download';

/** A browser may still copy a download from its drafts when the page has gone. */
export function noteDownload(): void {
  try {
    localStorage.setItem(downloadKey, String(Date.now()));
  } catch {
    // Without a storage, or without room in it, there are no drafts either.
  }
}

/** Removes what earlier pages have left behind, such as in the middle of a Save. */
export async function removeOldDrafts(): Promise<void> {
  if (!(await hasOriginFiles())) return;
  if (Date.now() - Number(localStorage.getItem(downloadKey)) < downloadMs) return;
  const folder = await openDrafts();
  const names: string[] = [];
  for await (const name of folder.keys()) names.push(name);
  const live = await liveTabs(getTabId());
  for (const name of names) {
    if (!live.has(name.split('-')[0])) await folder.removeEntry(name).catch(() => {});
  }
}
