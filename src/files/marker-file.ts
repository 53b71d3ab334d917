import { type MarkerType, markerTypes } from '../core/documents/markers';
import { parseTimeText, type TimeOptions, timeFormats } from '../core/ui/time-format';
import { parseDelimitedText } from './delimited-text';

export interface MarkerFileRow {
  readonly start: number;
  /** 0 for a point. */
  readonly duration: number;
  readonly name: string;
  readonly type: MarkerType;
  readonly description: string;
}

type Column =
  | 'name'
  | 'start'
  | 'duration'
  | 'time format'
  | 'type'
  | 'description'
  | 'start samples'
  | 'duration samples'
  | 'sample rate';

/** Where the columns stand in a file that does not name them. */
const usualColumns: readonly Column[] = ['name', 'start', 'duration', 'time format', 'type', 'description'];

/** Notations to try in turn where a time is not in the one that was announced. */
const otherFormats = ['decimal', 'samples', 'smpte30', 'smpte25', 'smpte24'];

/** Reads a list of markers, as this program and spreadsheets write them, into frames at a sample rate. */
export function parseMarkerFile(
  text: string,
  rate: number,
  { timeFormat = 'decimal', ...options }: TimeOptions & { timeFormat?: string } = {},
): MarkerFileRow[] {
  const rows = parseDelimitedText(text, delimiterOf(text));
  if (rows.length === 0) throw new Error('The marker file is empty.');
  const names = rows[0].map((cell) => cell.trim().toLowerCase());
  const hasNames = names.includes('start') || names.includes('name');
  const columns: readonly string[] = hasNames ? names : usualColumns;
  if (!columns.includes('start')) throw new Error('The marker file has no Start column.');

  const markers = rows.slice(hasNames ? 1 : 0).flatMap((row): MarkerFileRow[] => {
    const cell = (column: Column) => (row[columns.indexOf(column)] ?? '').trim();
    const ownRate = Number(cell('sample rate'));
    const scale = ownRate > 0 ? rate / ownRate : 1;
    const format = cell('time format') || timeFormat;
    // Samples are exact; times are for people.
    const frames = (samples: string, time: string) =>
      /^\d+$/.test(samples)
        ? Math.round(Number(samples) * scale)
        : parseMarkerTime(time, rate, format, options);
    const start = frames(cell('start samples'), cell('start'));
    if (!(start >= 0)) return [];
    const duration = frames(cell('duration samples'), cell('duration') || '0');
    return [
      {
        start,
        duration: Math.max(0, duration) || 0,
        name: cell('name'),
        type: markerTypeFromText(cell('type')),
        description: cell('description'),
      },
    ];
  });
  if (markers.length === 0) throw new Error('No markers could be read from the file.');
  return markers;
}

function delimiterOf(text: string): string {
  const [line] = text.split('\n', 1);
  if (line.includes('\t')) return '\t';
  return line.includes(';') && !line.includes(',') ? ';' : ',';
}

/** In frames; NaN for what is no time in any notation. */
function parseMarkerTime(text: string, rate: number, format: string, options: TimeOptions): number {
  const known = timeFormats.some(({ id }) => id === format);
  const formats = [known ? format : 'decimal', ...otherFormats];
  const times = formats.map((each) => parseTimeText(text, rate, each, options));
  return times.find((frames) => !Number.isNaN(frames)) ?? Number.NaN;
}

function markerTypeFromText(text: string): MarkerType {
  const word = text.toLowerCase();
  if (word === 'track') return 'cd';
  return markerTypes.find(({ id, label }) => id === word || label.toLowerCase() === word)?.id ?? 'cue';
}
