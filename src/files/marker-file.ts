import { type MarkerType, markerTypes } from '../core/documents/markers';
import { parseTimeText, type TimeOptions, timeFormats } from '../core/ui/time-format';
import type { Checkpoint } from '../core/yielder';
import { readDelimitedText } from './delimited-text';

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

/** In this much of a file there is a marker, or it is no list of markers. */
const headBytes = 65_536;

export interface MarkerFile {
  readonly markers: readonly MarkerFileRow[];
  /** How many rows have no start that could be read. */
  readonly unread: number;
}

interface MarkerFileOptions extends TimeOptions {
  readonly timeFormat?: string;
  /** The encoding of text that says nothing of its own. */
  readonly codePage?: string;
}

/** Reads a list of markers, as this program and spreadsheets write them, into frames at a sample rate. */
export async function readMarkerFile(
  file: Blob,
  rate: number,
  options: MarkerFileOptions = {},
  checkpoint: Checkpoint = () => {},
): Promise<MarkerFile> {
  // Who has chosen a large file of another kind learns it at once.
  const head = await readText(file.slice(0, headBytes), options);
  const { hasNames, delimiter, read } = findColumns(head, rate, options);
  const [first, ...others] = [...readDelimitedText(head, delimiter)];
  const hasHeadings = hasNames || !read(first.cells);
  if (hasHeadings && !others.some(({ cells }) => read(cells))) {
    throw new Error('No markers could be read from the file.');
  }

  const text = await readText(file, options);
  const markers: MarkerFileRow[] = [];
  let rows = hasHeadings ? -1 : 0;
  for (const { cells, end } of readDelimitedText(text, delimiter)) {
    const marker = rows++ >= 0 && read(cells);
    if (marker) markers.push(marker);
    await checkpoint(end / text.length);
  }
  return { markers, unread: rows - markers.length };
}

/** Spreadsheets on Windows save "Unicode text" as UTF-16, which they mark, and all other text in their own code page. */
async function readText(file: Blob, { codePage = 'windows-1252' }: MarkerFileOptions): Promise<string> {
  const bytes = await file.arrayBuffer();
  const [first, second] = new Uint8Array(bytes);
  if (first === 0xff && second === 0xfe) return new TextDecoder('utf-16le').decode(bytes, { stream: true });
  try {
    // The end may lie within a character.
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes, { stream: true });
  } catch {
    return new TextDecoder(codePage).decode(bytes);
  }
}

/** How the rows of a list are read, by what its first one looks like. */
function findColumns(text: string, rate: number, { timeFormat = 'decimal', ...options }: MarkerFileOptions) {
  const delimiter = findDelimiter(text);
  const [first] = readDelimitedText(text, delimiter);
  if (!first) throw new Error('The marker file is empty.');
  const names = first.cells.map((cell) => cell.trim().toLowerCase());
  const hasNames = namesColumns(names);
  const columns: readonly string[] = hasNames ? names : usualColumns;
  if (!columns.includes('start')) throw new Error('The marker file has no Start column.');

  const read = (row: readonly string[]): MarkerFileRow | null => {
    const cell = (column: Column) => (row[columns.indexOf(column)] ?? '').trim();
    const ownRate = Number(cell('sample rate'));
    const scale = ownRate > 0 ? rate / ownRate : 1;
    const format = cell('time format') || timeFormat;
    // Samples are exact; times are for people, some of whom write 1,5 for one and a half.
    const frames = (samples: string, time: string, isLength = false) =>
      /^\d+$/.test(samples)
        ? Math.round(Number(samples) * scale)
        : parseMarkerTime(time, rate, format, { ...options, isLength });
    const start = frames(cell('start samples'), cell('start'));
    if (!(start >= 0)) return null;
    const duration = frames(cell('duration samples'), cell('duration') || '0', true);
    return {
      start,
      duration: Math.max(0, duration) || 0,
      name: cell('name'),
      type: markerTypeFromText(cell('type')),
      description: cell('description'),
    };
  };
  return { delimiter, hasNames, read };
}

/** Names may hold any delimiter, and times a comma: the one that counts leaves a column's name or a time. */
function findDelimiter(list: string): string {
  // Drop-frame timecodes have a semicolon before their frames.
  const text = list.replace(/(\d:\d\d:\d\d);(?=\d\d\b)/g, '$1:');
  const fits = (delimiter: string, row: number) => {
    const rows = [...readDelimitedText(text, delimiter)];
    const cells = rows[row]?.cells.map((cell) => cell.trim().toLowerCase()) ?? [];
    return cells.length > 1 && (namesColumns(cells) || /^[\d:;.,]+$/.test(cells[1]));
  };
  const find = (row: number) => ['\t', ';', ','].find((delimiter) => fits(delimiter, row));
  // The first row may hold headings that only another program knows.
  return find(0) ?? find(1) ?? ',';
}

function namesColumns(cells: readonly string[]): boolean {
  return cells.includes('start') || cells.includes('name');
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
