import type { MetadataRecord } from '../../audio/state';
import { getUint64, readBytes, viewOf } from './bytes';
import type { ForeignMetadata } from './foreign-metadata';
import { buildId3Tag, id3TagSize, id3v1Bytes, tagPadding } from './id3';
import { buildBox, readBoxes, readFileBoxes } from './mp4-boxes';
import { buildMp4Tags } from './mp4-tags';
import { findFrame, parseMpegFrameHeader } from './mpeg-frame';
import { buildOpusTagPages } from './ogg-opus-muxer';
import { readOggPages } from './ogg-page-reader';
import { latin1Text, utf8Text } from './text';
import { buildVorbisComment } from './vorbis-comment';

type NewTags = readonly [meta: MetadataRecord, foreign: readonly ForeignMetadata[]];

export type LossyFormatId = 'mp3' | 'opus' | 'm4a';

/** Replaces the tags of lossy files without encoding the audio again. Null: the file has an unsupported structure. */
export const replaceTags: Readonly<
  Record<LossyFormatId, (file: Blob, ...tags: NewTags) => Promise<Blob | null>>
> = {
  mp3: retagMp3,
  opus: retagOpus,
  m4a: retagM4a,
};

/** The bytes after the tag that are searched for the first MP3 frame. */
const audioSearchBytes = 4096;

async function retagMp3(file: Blob, ...[meta, foreign]: NewTags): Promise<Blob | null> {
  const tagBytes = id3TagSize(await readBytes(file, 0, 10));
  const start = await readBytes(file, tagBytes, tagBytes + 2 * audioSearchBytes);
  const first = findFrame(start, 0, audioSearchBytes, parseMpegFrameHeader);
  if (!first) return null;
  // Removes the ID3v1 tag at the end, which the new one replaces.
  const end = file.size - id3v1Bytes;
  const hasId3v1 = latin1Text(await readBytes(file, end, end + 3)) === 'TAG';
  const audio = file.slice(tagBytes + first.at, hasId3v1 ? end : file.size);
  const tag = buildId3Tag(meta, tagPadding, foreign);
  return new Blob(tag ? [tag, audio] : [audio], { type: 'audio/mpeg' });
}

async function retagOpus(file: Blob, ...[meta, foreign]: NewTags): Promise<Blob | null> {
  let tagsAt = 0;
  let vendor = '';
  let oldPages = 0;
  for await (const { start, end, serial, lacing, body } of readOggPages(file)) {
    if (start === 0 && latin1Text(body.subarray(0, 8)) === 'OpusHead') {
      tagsAt = end;
      continue;
    }
    if (tagsAt === 0) return null;
    if (oldPages === 0 && latin1Text(body.subarray(0, 8)) !== 'OpusTags') return null;
    if (oldPages++ === 0) vendor = utf8Text(body.subarray(12, 12 + viewOf(body).getUint32(8, true)));
    if (lacing.at(-1) === 255) continue;
    const pages = buildOpusTagPages(serial, buildVorbisComment(meta, vendor, foreign), oldPages);
    // The pages after them have sequence numbers, so the number of pages must stay the same.
    if (pages.length !== oldPages) return null;
    return new Blob([file.slice(0, tagsAt), ...pages, file.slice(end)], { type: 'audio/ogg' });
  }
  return null;
}

async function retagM4a(file: Blob, ...[meta, foreign]: NewTags): Promise<Blob | null> {
  const movieBox = await findMovie(file);
  if (!movieBox) return null;
  const old = readChildren(await readBytes(file, movieBox.start, movieBox.end));
  // Fragmented files contain absolute offsets in every fragment.
  if (old.some(({ type }) => type === 'mvex')) return null;
  const userData = readChildren(old.find(({ type }) => type === 'udta')?.body ?? new Uint8Array());
  const tags = buildMp4Tags(meta, foreign);
  const kept = userData.filter(({ type }) => type !== 'meta').map(({ type, body }) => buildBox(type, body));
  const movie = buildBox(
    'moov',
    ...old.filter(({ type }) => type !== 'udta').map(({ type, body }) => buildBox(type, body)),
    ...(tags || kept.length > 0 ? [buildBox('udta', ...kept, tags?.subarray(8) ?? new Uint8Array())] : []),
  );
  shiftChunkOffsets(movie, movieBox.end, movie.length - (movieBox.end - movieBox.at));
  return new Blob([file.slice(0, movieBox.at), movie, file.slice(movieBox.end)], { type: 'audio/mp4' });
}

async function findMovie(file: Blob) {
  for await (const box of readFileBoxes(file)) if (box.type === 'moov') return box;
  return null;
}

function readChildren(body: Uint8Array): { type: string; body: Uint8Array }[] {
  return [...readBoxes(body, {})].map(({ type, start, end }) => ({ type, body: body.subarray(start, end) }));
}

/** The path to the chunk offsets of a track. */
const pathToChunks = { moov: 0, trak: 0, mdia: 0, minf: 0, stbl: 0 };

/** Updates the chunk offsets of media after `moov` when that changes its size. */
function shiftChunkOffsets(movie: Uint8Array, movedFrom: number, by: number): void {
  const view = viewOf(movie);
  for (const { type, start, end } of readBoxes(movie, pathToChunks)) {
    if (type !== 'stco' && type !== 'co64') continue;
    const isLong = type === 'co64';
    for (let at = start + 8; at < end; at += isLong ? 8 : 4) {
      const offset = isLong ? getUint64(view, at) : view.getUint32(at);
      if (offset < movedFrom) continue;
      if (isLong) view.setBigUint64(at, BigInt(offset + by));
      else view.setUint32(at, offset + by);
    }
  }
}
