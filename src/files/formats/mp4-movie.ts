import { getUint64, joinBytes, readBytes, viewOf } from './bytes';
import { readBoxes, readFileBoxes } from './mp4-boxes';
import { fourCc } from './text';

/** Boxes beside the movie's own. A file made in pieces has thousands, but the movie comes before them. */
const maxBoxes = 64;

/** The parts of an MP4 file that describe it, without its sound and pictures. Null when it is none. */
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

/** The files that were joined to an MP4 file, each with a movie of its own. One that was never joined is its only one. */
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

/** The boxes that lead to what a track plays. */
const pathToEdits = { moov: 0, trak: 0, edts: 0, mdia: 0 };

/** How long the first sound track plays, in seconds, or null when it plays to its end. */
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

/** The pauses before the first stretch of the track that plays, and that stretch. */
function sumEdits(edits: DataView): number {
  const isLong = edits.getUint8(0) === 1;
  const entryBytes = isLong ? 20 : 12;
  let duration = 0;
  for (let at = 8; at + entryBytes <= edits.byteLength; at += entryBytes) {
    const length = isLong ? getUint64(edits, at) : edits.getUint32(at);
    const mediaTime = isLong ? Number(edits.getBigInt64(at + 8)) : edits.getInt32(at + 4);
    duration += length;
    if (mediaTime >= 0) return length > 0 ? duration : 0;
  }
  return 0;
}
