import type { App } from '../core/app';
import type { AppDocument } from '../core/documents/document';
import { type Marker, sortMarkers } from '../core/documents/markers';
import { type MarkerColumn, setMarkerTime } from './marker-table';

/** Applies the text that was typed into a marker's cell as an undo step. Shows an error if it is not a valid time. */
export function changeMarkerField(
  app: App,
  document: AppDocument,
  { id }: Marker,
  column: MarkerColumn,
  text: string,
): void {
  // An edit or a recording may have replaced the marker since the typing began.
  const marker = document.state?.markers.find((other) => other.id === id);
  if (!marker) return;
  if (column !== 'start' && column !== 'end' && column !== 'duration') {
    replaceMarker(document, marker, { ...marker, [column]: text.trim() });
    return;
  }
  const { sampleRate } = document;
  const frames = column === 'duration' ? app.parseLength(text, sampleRate) : app.parseTime(text, sampleRate);
  if (Number.isFinite(frames)) {
    replaceMarker(
      document,
      marker,
      setMarkerTime(marker, column, frames, document.extent ?? document.length),
    );
  } else {
    app.notify('Enter a time in the current time format.', { error: true });
  }
}

function replaceMarker(document: AppDocument, marker: Marker, changed: Marker): void {
  const fields = Object.keys(changed) as (keyof Marker)[];
  if (fields.every((field) => changed[field] === marker[field])) return;
  const markers = document.state!.markers.map((other) => (other === marker ? changed : other));
  document.apply?.('Edit Marker', { ...document.state, markers: sortMarkers(markers) });
}
