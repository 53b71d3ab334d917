import { type MarkerType, markerTypes } from '../core/documents/markers';
import { parseTimeText, type TimeOptions, timeFormats } from '../core/ui/time-format';
import type { Checkpoint } from '../core/yielder';
import { readDelimitedText } from './delimited-text';

export interface MarkerFileRow {
  readonly start: number;
  /** 0: a point. */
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

/** The order of columns in a file without headings. */
const defaultColumns: readonly Column[] = ['name', 'start', 'duration', 'time format', 'type', 'description'];

/** Time formats to try in this order if a time is not in the expected one. */
const fallbackFormats = ['decimal', 'samples', 'smpte30', 'smpte25', 'smpte24'];

/** The part of a file in which a marker must be found, in bytes. Otherwise it is rejected without reading the rest. */
const headBytes = 65_536;

export interface MarkerFile {
  readonly markers: readonly MarkerFileRow[];
  /** The number of skipped rows, which have no readable start time. */
  readonly rowsWithoutTime: number;
}

interface MarkerFileOptions extends TimeOptions {
  readonly timeFormat?: string;
  /** The encoding of text without a byte order mark that isn't UTF-8. */
  readonly codePage?: string;
}

/** Parses a list of markers from this program or a spreadsheet. Times are converted to frames at `rate`. */
export async function readMarkerFile(
  file: Blob,
  rate: number,
  options: MarkerFileOptions = {},
  checkpoint: Checkpoint = () => {},
): Promise<MarkerFile> {
  // Rejects large files of other types early.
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
  return { markers, rowsWithoutTime: rows - markers.length };
}

/**
 * Spreadsheets on Windows save "Unicode text" as UTF-16 with a byte order mark, and all other text in the system's code
 * page.
 */
async function readText(file: Blob, { codePage = 'windows-1252' }: MarkerFileOptions): Promise<string> {
  const bytes = await file.arrayBuffer();
  const [first, second] = new Uint8Array(bytes);
  if (first === 0xff && second === 0xfe) return new TextDecoder('utf-16le').decode(bytes, { stream: true });
  try {
    // `stream`: the text may end within a character.
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes, { stream: true });
  } catch {
    return new TextDecoder(codePage).decode(bytes);
  }
}

/** Finds the delimiter, and the columns by the headings in the first row. */
function findColumns(text: string, rate: number, { timeFormat = 'decimal', ...options }: MarkerFileOptions) {
  const delimiter = findDelimiter(text);
  const [first] = readDelimitedText(text, delimiter);
  if (!first) throw new Error('The marker file is empty.');
  const names = first.cells.map((cell) => cell.trim().toLowerCase());
  const hasNames = hasColumnNames(names);
  const columns: readonly string[] = hasNames ? names : defaultColumns;
  if (!columns.includes('start')) throw new Error('The marker file has no Start column.');

  const read = (row: readonly string[]): MarkerFileRow | null => {
    const cell = (column: Column) => (row[columns.indexOf(column)] ?? '').trim();
    const ownRate = Number(cell('sample rate'));
    const scale = ownRate > 0 ? rate / ownRate : 1;
    const format = cell('time format') || timeFormat;
    // Sample counts are exact and preferred. Times may have a decimal comma, such as 1,5.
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

/**
 * Finds the delimiter. Names may contain any of the candidates, and times a comma, so the right one must split off a
 * known heading or a time.
 */
function findDelimiter(list: string): string {
  // Drop-frame timecodes have a semicolon before the frames.
  const text = list.replace(/(\d:\d\d:\d\d);(?=\d\d\b)/g, '$1:');
  const fits = (delimiter: string, row: number) => {
    const rows = [...readDelimitedText(text, delimiter)];
    const cells = rows[row]?.cells.map((cell) => cell.trim().toLowerCase()) ?? [];
    return cells.length > 1 && (hasColumnNames(cells) || /^[\d:;.,]+$/.test(cells[1]));
  };
  const find = (row: number) => ['\t', ';', ','].find((delimiter) => fits(delimiter, row));
  // The headings in the first row may be unknown ones of another program.
  return find(0) ?? find(1) ?? ',';
}

function hasColumnNames(cells: readonly string[]): boolean {
  return cells.includes('start') || cells.includes('name');
}

/** In frames. NaN: not a time in any format. */
function parseMarkerTime(text: string, rate: number, format: string, options: TimeOptions): number {
  const known = timeFormats.some(({ id }) => id === format);
  const formats = [known ? format : 'decimal', ...fallbackFormats];
  const times = formats.map((each) => parseTimeText(text, rate, each, options));
  return times.find((frames) => !Number.isNaN(frames)) ?? Number.NaN;
}

function markerTypeFromText(text: string): MarkerType {
  const word = text.toLowerCase();
  if (word === 'track') return 'cd';
  return markerTypes.find(({ id, label }) => id === word || label.toLowerCase() === word)?.id ?? 'cue';
}
