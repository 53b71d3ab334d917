import { backupQuota, wasRecentlyFull } from '../../core/free-storage';
import { getTabId, liveTabs } from '../../core/live-tabs';
import { hasOriginFiles } from '../origin/origin-folder';
import { storageCopiesFiles } from './storage-copies';
import { openTempFolder } from './temp-file-writer';

/** Smaller files are encoded in memory. */
const minTempFileBytes = 2 ** 20;

/** Heuristic. After this time, the browser has finished copying a download. */
const downloadMs = 600_000;

/** The names of the temporary files behind blobs. */
const tempFileNames = new WeakMap<Blob, string>();
const unreferencedFiles = new FinalizationRegistry<string>((name) => void deleteTempFile(name, downloadMs));
let count = 0;

/**
 * Reserves a name for a temporary file, to which a thread writes a long encoded file instead of keeping it in memory.
 * Null: the storage is too small, since it will contain the file twice for a while, or it only keeps references to
 * files.
 */
export async function reserveTempFile(bytes: number): Promise<string | null> {
  if (bytes < minTempFileBytes || wasRecentlyFull()) return null;
  const hasEnoughQuota = 2 * bytes < (await backupQuota());
  return hasEnoughQuota && (await storageCopiesFiles()) ? `${getTabId()}-${++count}` : null;
}

/** Keeps a temporary file until the blob is garbage-collected and the browser has had time to copy a download. */
export function retainTempFile(file: Blob, name: string): void {
  tempFileNames.set(file, name);
  unreferencedFiles.register(file, name);
}

/** Deletes the temporary file behind a blob that has been stored. The blob can't be read any more. */
export function releaseTempFile(file: Blob): void {
  const name = tempFileNames.get(file);
  if (name) void deleteTempFile(name);
}

/** Pass `afterMs` if a thread that has just been terminated may still lock the file. */
export async function deleteTempFile(name: string, afterMs = 0): Promise<void> {
  if (afterMs > 0) await new Promise((resolve) => setTimeout(resolve, afterMs));
  await (await openTempFolder()).removeEntry(name).catch(() => {});
}

const downloadKey = 'quavelle:last-download';

/**
 * Remembers the time of a download, which the browser may still be copying from a temporary file after the page has
 * closed.
 */
export function rememberDownload(): void {
  try {
    localStorage.setItem(downloadKey, String(Date.now()));
  } catch {
    // Without storage, there are no temporary files either.
  }
}

/** Deletes temporary files of closed pages, for example of an interrupted Save. */
export async function deleteOldTempFiles(): Promise<void> {
  if (!(await hasOriginFiles())) return;
  if (Date.now() - Number(localStorage.getItem(downloadKey)) < downloadMs) return;
  const folder = await openTempFolder();
  const names: string[] = [];
  for await (const name of folder.keys()) names.push(name);
  const live = await liveTabs(getTabId());
  for (const name of names) {
    if (!live.has(name.split('-')[0])) await folder.removeEntry(name).catch(() => {});
  }
}
