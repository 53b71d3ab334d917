import { isFlacFile } from './flac-info';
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

/** A compressed file as its reader is to see it. */
export interface StretchedFile {
  /** All of it, damage and all. */
  readonly whole: Blob;
  readonly first: Blob;
  readonly next: NextStretch;
}

/** Opens a file for a reader that would stop at the first damaged place, or pass it without a word. */
export async function openStretches(file: Blob): Promise<StretchedFile> {
  const start = new Uint8Array(await file.slice(0, 12).arrayBuffer());
  const isOgg = fourCc(start, 0) === 'OggS';
  const whole = (isOgg && (await unwrapOggFlac(file))) || file;
  // These have tables, numbers or time stamps for every packet.
  const isIndexed =
    fourCc(start, 4) === 'ftyp' || fourCc(start, 0) === '\x1a\x45\xdf\xa3' || (await isFlac(whole));
  if (isIndexed) return { whole, first: whole, next: async () => null };
  const [first, ...others] = await (isOgg ? findOggStretches(file) : findMpegStretches(file));
  return { whole, first: first.file, next: async () => others.shift() ?? null };
}

async function isFlac(file: Blob): Promise<boolean> {
  const at = id3TagSize(new Uint8Array(await file.slice(0, 10).arrayBuffer()));
  return isFlacFile(new Uint8Array(await file.slice(at, at + 4).arrayBuffer()));
}
