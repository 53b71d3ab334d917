import type { App } from '../core/app';
import type { Marker } from '../core/documents/markers';
import type { DocumentOverTime } from './timeline-view';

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
 * The markers as a table for other programs and for the marker import: fields between quotes and tabs. Times
 * stand there twice, for people and, in samples, for exactness.
 */
export function markerListText(app: App, { state }: DocumentOverTime): string {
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
