import type { App } from '../core/app';
import type { Marker } from '../core/documents/markers';
import type { AnyTimelineDocument } from './timeline-view';

const columns = [
  'Name',
  'Start',
  'Duration',
  'Time Format',
  'Type',
  'Description',
  'Start Samples',
  'Duration Samples',
  'Sample Rate',
];

/**
 * Exports the markers as tab-separated text with quoted fields, for other programs and the marker import. Times are
 * included twice: formatted for people and, for exactness, in samples.
 */
export function markerListText(app: App, { state }: AnyTimelineDocument): string {
  const { markers, sampleRate } = state;
  const timeFormat = app.prefs.get('timeFormat');
  const row = ({ name, start, duration, type, description }: Marker) => [
    name,
    app.formatTime(start, sampleRate),
    app.formatLength(duration, sampleRate),
    timeFormat,
    type,
    description,
    start,
    duration,
    sampleRate,
  ];
  return [columns, ...markers.map(row)].map((fields) => fields.map(quoted).join('\t')).join('\n');
}

function quoted(field: string | number): string {
  return `"${String(field).replaceAll('"', '""')}"`;
}
