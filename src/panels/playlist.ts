import type { AppDocument } from '../core/documents/document';
import { type Marker, markerEnd, sortMarkers } from '../core/documents/markers';
import type { FrameRange } from '../core/frame-range';

/** A marker in a playlist, and how many times it plays. */
export interface PlaylistEntry {
  readonly id: string;
  readonly markerId: string;
  readonly loops: number;
}

/** A single pass of an entry, in whole frames of the document. */
export interface PlaylistPass extends Readonly<FrameRange> {
  readonly entryId: string;
  readonly markerId: string;
}

const playlists = new WeakMap<AppDocument, readonly PlaylistEntry[]>();
let entryCount = 0;

/** The document's playlist. It lasts as long as the document is open and is not saved. */
export function playlistOf(document: AppDocument): readonly PlaylistEntry[] {
  return playlists.get(document) ?? [];
}

export function setPlaylist(document: AppDocument, entries: readonly PlaylistEntry[]): void {
  playlists.set(document, entries);
}

export function createPlaylistEntry(markerId: string, loops = 1): PlaylistEntry {
  return { id: `pl${++entryCount}`, markerId, loops: clampLoops(loops) };
}

export function clampLoops(loops: number): number {
  return Math.min(99, Math.max(1, Math.round(loops) || 1));
}

/** Appends markers that are not listed yet. */
export function appendToPlaylist(
  entries: readonly PlaylistEntry[],
  markerIds: readonly string[],
): PlaylistEntry[] {
  const listed = new Set(entries.map(({ markerId }) => markerId));
  const added = markerIds.filter((id) => !listed.has(id));
  return [...entries, ...added.map((id) => createPlaylistEntry(id))];
}

/** Moves the selected entries up (-1) or down (1) by one. Entries at the end of the list stay there. */
export function moveEntries(
  entries: readonly PlaylistEntry[],
  selected: ReadonlySet<string>,
  direction: -1 | 1,
): PlaylistEntry[] {
  const moved = [...entries];
  const order = direction < 0 ? [...moved.keys()] : [...moved.keys()].reverse();
  for (const index of order) {
    const neighbour = moved[index + direction];
    if (!selected.has(moved[index].id) || !neighbour || selected.has(neighbour.id)) continue;
    moved[index + direction] = moved[index];
    moved[index] = neighbour;
  }
  return moved;
}

/**
 * The range that each marker plays, by its id. Points play up to the next marker or the end. Markers with nothing to
 * play are left out.
 */
export function markerRanges(markers: readonly Marker[], length: number): Map<string, FrameRange> {
  const ranges = new Map<string, FrameRange>();
  let position = length;
  let nextPosition = length;
  for (const marker of sortMarkers(markers).reverse()) {
    const { id, start, duration } = marker;
    if (start < position) {
      nextPosition = position;
      position = start;
    }
    const end = Math.min(length, duration > 0 ? markerEnd(marker) : nextPosition);
    if (end > start) ranges.set(id, { start, end });
  }
  return ranges;
}

/** The duration of all loops, in frames. 0 if the marker has been deleted. */
export function entryDuration(entry: PlaylistEntry, ranges: ReadonlyMap<string, FrameRange>): number {
  const range = ranges.get(entry.markerId);
  return range ? (range.end - range.start) * entry.loops : 0;
}

/** The passes to play, in order: each entry as often as it loops. */
export function playlistPasses(
  entries: readonly PlaylistEntry[],
  ranges: ReadonlyMap<string, FrameRange>,
): PlaylistPass[] {
  return entries.flatMap(({ id, markerId, loops }) => {
    const range = ranges.get(markerId);
    return range ? Array.from({ length: loops }, () => ({ entryId: id, markerId, ...range })) : [];
  });
}
