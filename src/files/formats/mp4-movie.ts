import { getUint64, joinBytes, readBytes, viewOf } from './bytes';
import { readBoxes, readFileBoxes } from './mp4-boxes';
import { fourCc } from './text';

/** The maximum number of top-level boxes to check. Fragmented files have thousands, but after `moov`. */
const maxBoxes = 64;

/** Reads the boxes `ftyp` and `moov`, which describe an MP4 file without its media. Null: not an MP4 file. */
export async function readMovie(file: Blob): Promise<Uint8Array | null> {
  const parts: Uint8Array[] = [];
  let passed = 0;
  for await (const { type, at, end } of readFileBoxes(file)) {
    if (at === 0 && type !== 'ftyp') return null;
    if (type === 'ftyp' || type === 'moov') parts.push(await readBytes(file, at, end));
    if (type === 'moov' || ++passed === maxBoxes) break;
  }
  return parts.length > 0 ? joinBytes(parts) : null;
}

/** Splits concatenated MP4 files, each of which has its own `moov`. Returns the file itself if it is a single one. */
export async function findMovies(file: Blob): Promise<Blob[]> {
  const starts: number[] = [];
  let passed = 0;
  for await (const { type, at } of readFileBoxes(file)) {
    if (at === 0 && type !== 'ftyp') break;
    if (type === 'ftyp') starts.push(at);
    if (++passed === maxBoxes) break;
  }
  if (starts.length < 2) return [file];
  return starts.map((start, i) => file.slice(start, starts[i + 1]));
}

/** The path to the edit list of a track. */
const pathToEdits = { moov: 0, trak: 0, edts: 0, mdia: 0 };

/**
 * Returns the duration of the first audio track by its edit list, in seconds. Null: it plays to its end. So do edit lists
 * with several parts, which the demuxer doesn't support: what was cut out between the parts is heard, too.
 */
export function editedDuration(movie: Uint8Array): number | null {
  const view = viewOf(movie);
  let timescale = 0;
  let edits: DataView | null = null;
  for (const { type, start, end } of readBoxes(movie, pathToEdits)) {
    if (type === 'mvhd') timescale = view.getUint32(start + (movie[start] === 1 ? 20 : 12));
    if (type === 'trak') edits = null;
    if (type === 'elst') edits = viewOf(movie.subarray(start, end));
    if (type === 'hdlr' && fourCc(movie, start + 8) === 'soun') break;
  }
  return edits && timescale > 0 ? sumEdits(edits) / timescale || null : null;
}

/** Sums the edit list, including pauses before the media. 0: no entry with media, or several. */
function sumEdits(edits: DataView): number {
  const isLong = edits.getUint8(0) === 1;
  const entryBytes = isLong ? 20 : 12;
  let duration = 0;
  let end = 0;
  for (let at = 8; at + entryBytes <= edits.byteLength; at += entryBytes) {
    const length = isLong ? getUint64(edits, at) : edits.getUint32(at);
    const mediaTime = isLong ? Number(edits.getBigInt64(at + 8)) : edits.getInt32(at + 4);
    duration += length;
    if (mediaTime < 0) continue;
    if (end > 0 || length === 0) return 0;
    end = duration;
  }
  return end;
}
