import type { MetadataRecord } from '../../audio/state';
import { joinBytes } from './bytes';
import { isFlacFile } from './flac-info';
import type { ForeignMetadata } from './foreign-metadata';
import { buildId3Tag, id3TagSize, readForeignFrames, readId3 } from './id3';
import { readForeignAtoms, readMp4Tags } from './mp4-tags';
import { fourCc, latin1Text } from './text';
import { readForeignComments, readVorbisComment } from './vorbis-comment';

/** Reads the tags of an MP3, FLAC, Ogg or MP4 file. Damaged tags are ignored, so that the file can still be opened. */
export function readTags(bytes: Uint8Array): MetadataRecord {
  try {
    const start = fourCc(bytes, 0);
    const flac = skipId3Tag(bytes);
    if (isFlacFile(flac)) return { ...readId3(bytes), ...readVorbisComment(findFlacComments(flac)) };
    if (start.startsWith('ID3')) return readId3(bytes);
    if (start === 'OggS') return readVorbisComment(findOggComments(bytes));
    if (fourCc(bytes, 4) === 'ftyp') return readMp4Tags(bytes);
  } catch {
    // The tag is truncated. The audio may still be intact.
  }
  return {};
}

/** Reads the tags that no metadata field corresponds to. */
export function readForeignTags(bytes: Uint8Array): ForeignMetadata[] {
  try {
    const start = fourCc(bytes, 0);
    const flac = skipId3Tag(bytes);
    if (isFlacFile(flac)) {
      const comments = readForeignComments(findFlacComments(flac));
      return [...readForeignBlocks(flac), ...comments, ...readForeignFrames(bytes)];
    }
    if (start.startsWith('ID3')) return readForeignFrames(bytes);
    if (start === 'OggS') return readForeignComments(findOggComments(bytes));
    if (fourCc(bytes, 4) === 'ftyp') return readForeignAtoms(bytes);
  } catch {
    // The tag is truncated.
  }
  return [];
}

/** Some CD rippers add an ID3 tag to FLAC files, before their own tags. */
function skipId3Tag(bytes: Uint8Array): Uint8Array {
  return bytes.subarray(id3TagSize(bytes));
}

/**
 * Applies changed metadata fields to a foreign chunk that is an ID3 tag. Other chunks stay the same. Null: the tag is
 * empty now.
 */
export function updateTagChunk(
  { body, otherTags }: ForeignMetadata,
  record: MetadataRecord,
): Uint8Array<ArrayBuffer> | null {
  if (!otherTags || id3TagSize(body) === 0) return body;
  const changed = Object.keys({ ...otherTags, ...record }).filter(
    (field) => record[field] !== otherTags[field],
  );
  if (changed.length === 0) return body;
  const changedFields = Object.fromEntries(changed.map((field) => [field, record[field] ?? '']));
  return buildId3Tag({ ...readTags(body), ...changedFields }, 0, readForeignTags(body));
}

/** Removes the ISRC, which identifies a whole recording, for files that contain only a part of it. */
export function dropIsrc(parts: readonly ForeignMetadata[]): ForeignMetadata[] {
  return parts.flatMap((part) => {
    if (isIsrc(part)) return [];
    const frames = part.otherTags ? readForeignTags(part.body) : [];
    if (!frames.some(isIsrc)) return [part];
    const body = buildId3Tag(readTags(part.body), 0, dropIsrc(frames));
    return body ? [{ ...part, body }] : [];
  });
}

function isIsrc({ kind, id, body }: ForeignMetadata): boolean {
  const start = latin1Text(body.subarray(0, 64));
  if (kind === 'vorbis-comment') return /^ISRC=/i.test(start);
  return id === 'TSRC' || (id === '----' && start.includes('\0ISRC\0'));
}

/** Removes the encoder delay and the length that iTunes stores for players, for files that are encoded again. */
export function dropGaplessInfo(parts: readonly ForeignMetadata[]): ForeignMetadata[] {
  return parts.filter(({ id, body }) => {
    // Taggers may have converted the name to UTF-16.
    const start = latin1Text(body.subarray(0, 64)).replaceAll('\0', '');
    return (id !== 'COMM' && id !== '----') || !start.includes('iTunSMPB');
  });
}

export const flacBlocks = { streamInfo: 0, padding: 1, application: 2, comments: 4, cueSheet: 5, picture: 6 };

/** Ends before a truncated block, since other programs reject files with an incomplete picture. */
function* readFlacBlocks(bytes: Uint8Array): Generator<{ type: number; body: Uint8Array }> {
  for (let at = 4, isLast = false; !isLast && at + 4 <= bytes.length; ) {
    const [header, high, middle, low] = bytes.subarray(at, at + 4);
    const start = at + 4;
    at = start + ((high << 16) | (middle << 8) | low);
    if (at > bytes.length) return;
    yield { type: header & 0x7f, body: bytes.subarray(start, at) };
    isLast = (header & 0x80) !== 0;
  }
}

function findFlacComments(bytes: Uint8Array): Uint8Array {
  for (const { type, body } of readFlacBlocks(bytes)) if (type === flacBlocks.comments) return body;
  return new Uint8Array();
}

function readForeignBlocks(bytes: Uint8Array): ForeignMetadata[] {
  const { application, cueSheet, picture } = flacBlocks;
  return [...readFlacBlocks(bytes)]
    .filter(({ type }) => type === application || type === cueSheet || type === picture)
    .map(({ type, body }) => ({
      kind: 'flac-block',
      id: String(type),
      body: body.slice(),
      validFor: type === cueSheet ? 'same length' : undefined,
    }));
}

/** The part of a file that is searched for comments, which may include cover art. */
const oggTagBytes = 2 ** 24;

/** Comments are in the second packet of an Ogg stream. */
function findOggComments(bytes: Uint8Array): Uint8Array {
  const packet = secondOggPacket(bytes.subarray(0, oggTagBytes));
  const start = latin1Text(packet.subarray(0, 8));
  if (start === 'OpusTags') return packet.subarray(8);
  return start.startsWith('\x03vorbis') ? packet.subarray(7) : new Uint8Array();
}

const pageHeaderBytes = 27;

function secondOggPacket(bytes: Uint8Array): Uint8Array {
  const pieces: Uint8Array[] = [];
  let packet = 0;
  for (let at = 0; at + pageHeaderBytes <= bytes.length && fourCc(bytes, at) === 'OggS'; ) {
    const lacingEnd = at + pageHeaderBytes + bytes[at + 26];
    const lacing = bytes.subarray(at + pageHeaderBytes, lacingEnd);
    at = lacingEnd;
    for (const length of lacing) {
      if (packet === 1) pieces.push(bytes.subarray(at, at + length));
      at += length;
      if (length < 255 && ++packet === 2) return joinBytes(pieces);
    }
  }
  return new Uint8Array();
}
