import { followFlac } from './flac-stretches';
import { id3TagSize } from './id3';
import { findMpegStretches } from './mpeg-stretches';
import { findOggStretches, unwrapOggFlac } from './ogg-stretches';
import { fourCc } from './text';

/** A part of a file that reads as a file of its own. A sound file has one; every damaged place begins another. */
export interface Stretch {
  readonly file: Blob;
  /** Seconds from the file's first packet to the first one here. Null where its own time stamps tell. */
  readonly start: number | null;
}

/** Gives the next stretch once one has been read, of which `passedBytes` lay before the last packet that was found. */
export type NextStretch = (passedBytes: number) => Promise<Stretch | null>;

/** Opens a compressed file for a reader that would stop at the first damaged place, or pass it without a word. */
export async function openStretches(file: Blob): Promise<{ file: Blob; next: NextStretch }> {
  const start = new Uint8Array(await file.slice(0, 12).arrayBuffer());
  const stream = fourCc(start, 0) === 'OggS' ? ((await unwrapOggFlac(file)) ?? file) : file;
  if (await isFlac(stream)) return { file: stream, next: await followFlac(stream) };
  if (fourCc(start, 0) === 'OggS') return listStretches(await findOggStretches(file));
  // These have tables or time stamps for every packet.
  const isIndexed = fourCc(start, 4) === 'ftyp' || fourCc(start, 0) === '\x1a\x45\xdf\xa3';
  return listStretches(isIndexed ? [{ file, start: null }] : await findMpegStretches(file));
}

async function isFlac(file: Blob): Promise<boolean> {
  const at = id3TagSize(new Uint8Array(await file.slice(0, 10).arrayBuffer()));
  return fourCc(new Uint8Array(await file.slice(at, at + 4).arrayBuffer()), 0) === 'fLaC';
}

function listStretches([first, ...others]: Stretch[]): { file: Blob; next: NextStretch } {
  return { file: first.file, next: async () => others.shift() ?? null };
}
