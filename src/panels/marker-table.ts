import { type Marker, type MarkerType, markerEnd } from '../core/documents/markers';
import { normalizeForSearch } from '../core/file-names';
import { type Sort, sortBy } from '../core/ui/table/sorting';

const width = 'var(--time-width)';

/** The Markers panel's columns in display order. */
export const markerListColumns = [
  { id: 'name', label: 'Name', key: ({ name }: Marker) => name.toLowerCase() },
  { id: 'start', label: 'Start', width, key: ({ start }: Marker) => start },
  { id: 'end', label: 'End', width, key: markerEnd },
  { id: 'duration', label: 'Duration', width, key: ({ duration }: Marker) => duration },
  { id: 'type', label: 'Type', width: '92px', key: ({ type }: Marker) => type },
  { id: 'description', label: 'Description', key: ({ description }: Marker) => description.toLowerCase() },
] as const;

export type MarkerColumn = (typeof markerListColumns)[number]['id'];

export type MarkerTimeField = 'start' | 'end' | 'duration';

/**
 * Returns the markers of some types, or of all with null, whose name or description contains the query, sorted by a
 * column.
 */
export function filterMarkerList(
  markers: readonly Marker[],
  query: string,
  types: ReadonlySet<MarkerType> | null,
  sort: Sort<MarkerColumn>,
): Marker[] {
  const normalizedQuery = normalizeForSearch(query.trim());
  const found = markers.filter(
    ({ name, description, type }) =>
      (!types || types.has(type)) &&
      (normalizeForSearch(name).includes(normalizedQuery) ||
        normalizeForSearch(description).includes(normalizedQuery)),
  );
  return sortBy(found, markerListColumns.find(({ id }) => id === sort.col)!.key, sort.dir);
}

/** A time of a marker in frames, or null for the end and the duration of a point. */
export function markerTime(marker: Marker, field: MarkerTimeField): number | null {
  if (field === 'start') return marker.start;
  if (marker.duration === 0) return null;
  return field === 'end' ? markerEnd(marker) : marker.duration;
}

/**
 * Changes a time of a marker within the length of the file. A new start moves the whole range. A new end or duration
 * keeps the start.
 */
export function setMarkerTime(
  marker: Marker,
  field: MarkerTimeField,
  frames: number,
  length: number,
): Marker {
  const { start, duration } = marker;
  const frame = Math.min(length, Math.max(0, Math.round(frames)));
  if (field === 'start') return { ...marker, start: Math.max(0, Math.min(frame, length - duration)) };
  const newDuration = field === 'end' ? frame - start : Math.min(frame, length - start);
  return { ...marker, duration: Math.max(0, newDuration) };
}
