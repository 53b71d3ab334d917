import type { App } from '../core/app';
import { type Marker, markerTypes } from '../core/documents/markers';
import { buildElement } from '../core/ui/element';
import { createIcon } from '../core/ui/icons';
import { type MarkerColumn, markerListColumns, markerTime } from './marker-table';

/** The text of a marker's field. Null if points don't have the field. */
export function markerFieldText(app: App, marker: Marker, column: MarkerColumn): string | null {
  if (column !== 'start' && column !== 'end' && column !== 'duration') return marker[column];
  const frames = markerTime(marker, column);
  if (frames === null) return null;
  return column === 'duration' ? app.formatLength(frames) : app.formatTime(frames);
}

/** Creates a marker's row. Editable cells have their column in `data-column`. */
export function createMarkerRow(app: App, marker: Marker): HTMLTableRowElement {
  const cells = markerListColumns.map(({ id }) => {
    if (id === 'type') return buildElement('td', createTypeChoice(marker));
    const text = markerFieldText(app, marker, id);
    const title = id === 'name' || id === 'description' ? text : null;
    const cell = buildElement('td', { dataset: { column: id }, title, translate: 'no' }, text);
    if (id === 'name') cell.prepend(createIcon(marker.duration > 0 ? 'bookmark' : 'flag', 14));
    if (id === 'name' && !text) cell.append('Untitled');
    return cell;
  });
  return buildElement('tr', cells);
}

function createTypeChoice({ name, type }: Marker): HTMLSelectElement {
  // Sets the attribute instead of the property, since redraws compare rows by their attributes.
  const options = markerTypes.map(({ id, label }) =>
    buildElement('option', { value: id, defaultSelected: id === type }, label),
  );
  return buildElement('select', { 'aria-label': `Type of ${name || 'marker'}` }, options);
}
