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

/** What is dragged out of the Media Browser: a list of references as JSON. */
export const mediaItemsMime = 'application/x-quavelle-ombrix';

export function isLocalItem(item: MediaItem): item is LocalItem {
  return 'local' in item && item.local;
}

export function isAudioFileName(name: string): boolean {
  return openableExtensions.includes(fileExtension(name));
}

const natural = new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' });

/** Folders first, and "2" before "10". */
export function sortMediaItems(items: readonly MediaItem[]): MediaItem[] {
  return items.toSorted(
    (a, b) => Number(isFolderItem(b)) - Number(isFolderItem(a)) || natural.compare(a.name, b.name),
  );
}

/** Saved sessions are audio, too: hidden, they would seem to be gone. */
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

/** The folders on the way to a path, itself included. */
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

/** "0:03.500", whatever rate the audio has. */
export function formatSeconds(seconds: number): string {
  return formatTimeText(Math.round(seconds * 1000), 1000);
}

/** What others need to open a dragged item. */
export function referenceTo(item: MediaItem): Partial<LocalItem> {
  const { name, path, size } = item;
  if (isLocalItem(item)) return { name, path, local: true };
  return { name, path, uid: item.uid ?? item.id, size, is_dir: false };
}

/** The references that are dropped. None where others have dragged something under the same type. */
export function readReferences({ dataTransfer }: DragEvent): Partial<LocalItem>[] {
  try {
    const references: unknown = JSON.parse(dataTransfer!.getData(mediaItemsMime));
    return Array.isArray(references) ? references : [];
  } catch {
    return [];
  }
}
