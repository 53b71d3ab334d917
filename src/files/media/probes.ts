import { fileExtension } from '../../core/file-names';
import { runConcurrently } from '../../core/run-concurrently';
import type { ProbedAudio } from '../formats/header-probe';
import { isFolderItem, readCloudFileRange } from '../sdk';
import { type LocalFolderRoot, readLocalFile } from './local-folders';
import { isAudioFileName, isLocalItem, type MediaItem } from './media-items';

const limits = { jobs: 3 };
/** The maximum number of files to probe each time that a folder is opened. */
const maxProbedFiles = 300;

/** The properties of files, cached by path and modification time until the page closes. */
const probes = new Map<string, ProbedAudio>();

export function probeOf(item: MediaItem): ProbedAudio | undefined {
  return probes.get(keyOf(item));
}

export function forgetProbes(items: readonly MediaItem[]): void {
  for (const item of items) probes.delete(keyOf(item));
}

/** Reads the headers of a folder's audio files, a few at a time, while the folder is the current one. */
export async function probeItems(
  items: readonly MediaItem[],
  roots: readonly LocalFolderRoot[],
  isCurrent: () => boolean,
  onProbe: () => void,
): Promise<void> {
  const unprobed = items
    .filter((item) => !isFolderItem(item) && isAudioFileName(item.name) && !probes.has(keyOf(item)))
    .slice(0, maxProbedFiles);
  const probeNext = async (item: MediaItem) => {
    if (!isCurrent()) return;
    probes.set(keyOf(item), await probe(item, roots));
    if (isCurrent()) onProbe();
  };
  await runConcurrently(unprobed, probeNext, { limits });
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
