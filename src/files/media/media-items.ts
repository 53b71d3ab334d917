import { fileExtension, normalizeForSearch } from '../../core/file-names';
import { isSessionFileName } from '../../core/session';
import { formatTimeText } from '../../core/ui/time-format';
import type { CloudItem } from '../../host/sdk';
import { openableExtensions } from '../formats/file-types';
import type { ProbedAudio } from '../formats/header-probe';
import { isFolderItem } from '../sdk';
import {
  isLocalFolderPath,
  type LocalItem,
  localFolderRootPath,
  parseLocalFolderPath,
} from './local-folders';

export type MediaItem = CloudItem | LocalItem;

/** The type of data dragged from the Media Browser: a JSON list of references. */
export const mediaItemsMime = 'application/x-quavelle-ombrix';

export function isLocalItem(item: MediaItem): item is LocalItem {
  return 'local' in item && item.local;
}

export function isAudioFileName(name: string): boolean {
  return openableExtensions.includes(fileExtension(name));
}

const natural = new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' });

/** Folders first. Natural sort order: "2" before "10". */
export function sortMediaItems(items: readonly MediaItem[]): MediaItem[] {
  return items.toSorted(
    (a, b) => Number(isFolderItem(b)) - Number(isFolderItem(a)) || natural.compare(a.name, b.name),
  );
}

/** Filters by name and type. Sessions count as audio, or users would think that they are lost. */
export function filterMediaItems(
  items: readonly MediaItem[],
  { query = '', audioOnly = true }: { query?: string; audioOnly?: boolean } = {},
): MediaItem[] {
  const wanted = normalizeForSearch(query.trim());
  const isAudio = (item: MediaItem) =>
    isFolderItem(item) || isAudioFileName(item.name) || isSessionFileName(item.name);
  return items.filter(
    (item) => (!audioOnly || isAudio(item)) && normalizeForSearch(item.name).includes(wanted),
  );
}

export interface Crumb {
  readonly name: string;
  readonly path: string;
}

/** Returns the folders from the root to a path, including the path itself. */
export function mediaBreadcrumbs(path: string, rootName = 'Folder'): Crumb[] {
  if (isLocalFolderPath(path)) {
    const { rootId, parts } = parseLocalFolderPath(path);
    const root = { name: rootName, path: localFolderRootPath(rootId) };
    return [root, ...crumbsBelow(root.path, parts)];
  }
  return crumbsBelow('', path.split('/').filter(Boolean));
}

function crumbsBelow(folder: string, names: readonly string[]): Crumb[] {
  return names.map((name, i) => ({ name, path: [folder, ...names.slice(0, i + 1)].join('/') }));
}

/** "WAV 48 kHz 24-bit Stereo". */
export function probeSummary({ format, sampleRate = 0, bitDepth, channels }: ProbedAudio): string {
  if (!format) return '';
  const kilohertz = sampleRate / 1000;
  const rate = sampleRate && `${Number.isInteger(kilohertz) ? kilohertz : kilohertz.toFixed(1)} kHz`;
  const depth = bitDepth && /WAV|AIFF|FLAC/.test(format) && `${bitDepth}-bit`;
  const width = channels && (['Mono', 'Stereo'][channels - 1] ?? `${channels} ch`);
  return [format, rate, depth, width].filter(Boolean).join(' ');
}

/** Formats seconds as "0:03.500". */
export function formatMediaTime(seconds: number): string {
  return formatTimeText(Math.round(seconds * 1000), 1000);
}

/** The reference to an item in dragged data. */
export function referenceTo(item: MediaItem): Partial<LocalItem> {
  const { name, path, size } = item;
  if (isLocalItem(item)) return { name, path, local: true };
  return { name, path, uid: item.uid ?? item.id, size, is_dir: false };
}

/** Parses dropped references. Returns none if another application uses the same type. */
export function readReferences({ dataTransfer }: DragEvent): Partial<LocalItem>[] {
  try {
    const references: unknown = JSON.parse(dataTransfer!.getData(mediaItemsMime));
    return Array.isArray(references) ? references : [];
  } catch {
    return [];
  }
}
