import { twoDigits } from '../numbers';
import { markerPrefs } from './marker-prefs';
import { newId } from './new-id';

/** The purpose of a marker. */
export type MarkerType = 'cue' | 'cd' | 'cart' | 'subclip';

/** A point or, with a duration, a range in the audio. In whole frames. */
export interface Marker {
  readonly id: string;
  readonly name: string;
  readonly start: number;
  readonly duration: number;
  readonly type: MarkerType;
  readonly description: string;
}

/** The marker types in the order of menus. */
export const markerTypes: readonly { readonly id: MarkerType; readonly label: string }[] = [
  { id: 'cue', label: 'Cue' },
  { id: 'cd', label: 'CD Track' },
  { id: 'cart', label: 'Cart Timer' },
  { id: 'subclip', label: 'Subclip' },
];

/** Creates a marker with a new id. Copies are created here, too, so that ids are unique. */
export function createMarker({
  start,
  duration = 0,
  name = '',
  type = 'cue',
  description = '',
}: Partial<Omit<Marker, 'id'>> & { start: number }): Marker {
  return {
    id: newId('m'),
    name,
    start: Math.max(0, Math.round(start)),
    duration: Math.max(0, Math.round(duration)),
    type,
    description,
  };
}

/** Returns "Marker 01", or the first free number. */
export function nextMarkerName(markers: readonly Marker[], base = markerPrefs.name): string {
  const taken = new Set(markers.map((marker) => marker.name));
  const numbered = (number: number) => `${base} ${twoDigits(number)}`;
  let number = 1;
  while (taken.has(numbered(number))) number++;
  return numbered(number);
}

export function markerEnd({ start, duration }: Marker): number {
  return start + duration;
}

/** The starts and ends of all markers, for snapping and navigation. A point marker returns the same frame twice. */
export function markerEdges(markers: readonly Marker[]): number[] {
  return markers.flatMap((marker) => [marker.start, markerEnd(marker)]);
}

/**
 * Sorts markers by start, then by duration. States may contain unsorted markers, since deletes and inserts don't sort
 * them.
 */
export function sortMarkers(markers: readonly Marker[]): Marker[] {
  return markers.toSorted((a, b) => a.start - b.start || a.duration - b.duration);
}

/** The markers in the frames from `from` up to `to`, cut to that range and relative to `from`. */
export function markersInRange(markers: readonly Marker[], from: number, to: number): Marker[] {
  return markers.flatMap((marker) => {
    const start = Math.max(from, marker.start);
    const duration = Math.min(to, markerEnd(marker)) - start;
    const inside = marker.duration > 0 ? duration > 0 : marker.start >= from && marker.start < to;
    return inside ? [{ ...marker, start: start - from, duration }] : [];
  });
}

/** Moves markers after the frames from `from` up to `to` were deleted. Markers within that range are removed. */
export function adjustMarkersForDelete(
  markers: readonly Marker[],
  from: number,
  to: number,
): readonly Marker[] {
  if (markerPrefs.lock) return markers;
  const moved = (frame: number) => (frame <= from ? frame : Math.max(from, frame - (to - from)));
  return markers.flatMap((marker) => {
    const start = moved(marker.start);
    const duration = moved(markerEnd(marker)) - start;
    const gone = marker.duration > 0 ? duration === 0 : marker.start > from && marker.start < to;
    if (gone) return [];
    return start === marker.start && duration === marker.duration
      ? [marker]
      : [{ ...marker, start, duration }];
  });
}

/** Moves markers after `length` frames were inserted at `position`. A range around that position grows. */
export function adjustMarkersForInsert(
  markers: readonly Marker[],
  position: number,
  length: number,
): readonly Marker[] {
  if (markerPrefs.lock) return markers;
  return markers.map((marker) => {
    const { start, duration } = marker;
    if (start > position || (start === position && duration > 0)) return { ...marker, start: start + length };
    return start < position && markerEnd(marker) > position
      ? { ...marker, duration: duration + length }
      : marker;
  });
}

/** Whether two states of a document differ only in their markers. */
export function onlyMarkersChanged<State extends { markers: unknown }>(before: State, after: State): boolean {
  if (before === after || before.markers === after.markers) return false;
  const fields = new Set([...Object.keys(before), ...Object.keys(after)]) as Set<keyof State>;
  fields.delete('markers');
  return [...fields].every((field) => before[field] === after[field]);
}

/**
 * Returns a function that applies the difference between two marker lists to another state. Unchanged markers keep the
 * positions that they have there.
 */
export function rebaseMarkerChange(before: readonly Marker[], after: readonly Marker[]) {
  const old = new Map(before.map((marker) => [marker.id, marker]));
  const kept = new Set(after.map((marker) => marker.id));
  const added = after.filter((marker) => !old.has(marker.id));
  const changed = new Map(
    after.filter((marker) => old.has(marker.id)).map((m) => [m.id, changedFields(old.get(m.id)!, m)]),
  );
  return <State extends { markers: readonly Marker[] }>(state: State): State => {
    const here = new Set(state.markers.map((marker) => marker.id));
    const markers = state.markers
      .filter((marker) => kept.has(marker.id) || !old.has(marker.id))
      .map((marker) => ({ ...marker, ...changed.get(marker.id) }));
    return {
      ...state,
      markers: sortMarkers([...markers, ...added.filter((marker) => !here.has(marker.id))]),
    };
  };
}

function changedFields(before: Marker, after: Marker): Partial<Marker> {
  const fields = Object.entries(after).filter(([field, value]) => before[field as keyof Marker] !== value);
  return Object.fromEntries(fields);
}
