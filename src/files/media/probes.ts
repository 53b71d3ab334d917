import { fileExtension } from '../../core/file-names';
import { runConcurrently } from '../../core/run-concurrently';
import type { ProbedAudio } from '../formats/header-probe';
import { isFolderItem, readCloudFileRange } from '../sdk';
import { type LocalFolderRoot, readLocalFile } from './local-folders';
import { isAudioFileName, isLocalItem, type MediaItem } from './media-items';

const limits = { jobs: 3 };
/** How many files are looked into each time that a folder is opened. */
const mostFiles = 300;

/** What files hold, by path and time of their last change, for as long as the page lives. */
const known = new Map<string, ProbedAudio>();

export function probeOf(item: MediaItem): ProbedAudio | undefined {
  return known.get(keyOf(item));
}

export function forgetProbes(items: readonly MediaItem[]): void {
  for (const item of items) known.delete(keyOf(item));
}

/** Looks into a folder's audio files, a few at a time and while `goesOn` says so. */
export async function probeItems(
  items: readonly MediaItem[],
  roots: readonly LocalFolderRoot[],
  goesOn: () => boolean,
  found: () => void,
): Promise<void> {
  const waiting = items
    .filter((item) => !isFolderItem(item) && isAudioFileName(item.name) && !known.has(keyOf(item)))
    .slice(0, mostFiles);
  const look = async (item: MediaItem) => {
    if (!goesOn()) return;
    known.set(keyOf(item), await probe(item, roots));
    if (goesOn()) found();
  };
  await runConcurrently(waiting, look, { limits });
}

async function probe(item: MediaItem, roots: readonly LocalFolderRoot[]): Promise<ProbedAudio> {
  const { name, path, size } = item;
  try {
    const file = isLocalItem(item) ? await readLocalFile(roots, path) : null;
    const read = async (start: number, end: number) => {
      const part = file ? file.slice(start, end) : await readCloudFileRange(path, start, end - start);
      return new Uint8Array(await part.arrayBuffer());
    };
    const { probeAudioFile } = await import('../formats/header-probe');
    return await probeAudioFile(file?.size ?? size ?? Number.POSITIVE_INFINITY, read);
  } catch {
    return { format: fileExtension(name).toUpperCase() };
  }
}

function keyOf({ path, modified }: MediaItem): string {
  return `${path}:${modified}`;
}
