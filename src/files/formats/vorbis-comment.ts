import type { MetadataRecord } from '../../audio/state';
import { ByteWriter, viewOf } from './bytes';
import { type ForeignMetadata, foreignDate, foreignOfKind, fullDate } from './foreign-metadata';
import { cleanMetadata, customTagName, fieldsByName, metadataFields, type TagNames } from './metadata';
import { utf8Bytes, utf8Text } from './text';

const standardNames: TagNames = [
  ['title', 'TITLE'],
  ['artist', 'ARTIST'],
  ['album', 'ALBUM'],
  ['year', 'DATE'],
  ['genre', 'GENRE'],
  ['comment', 'COMMENT'],
  ['track', 'TRACKNUMBER'],
  ['albumArtist', 'ALBUMARTIST'],
  ['composer', 'COMPOSER'],
  ['copyright', 'COPYRIGHT'],
  ['bpm', 'BPM'],
  ['key', 'KEY'],
  // Readers treat "DESCRIPTION" as a comment.
  ['description', 'LONG_DESCRIPTION'],
];

const names: TagNames = [
  ...standardNames,
  ...metadataFields
    .filter(({ id }) => !standardNames.some(([field]) => field === id))
    .map(({ id }) => [id, customTagName(id)] as const),
];

const fields = fieldsByName([...names, ['comment', 'DESCRIPTION'], ['year', 'YEAR']]);

/** Parses a Vorbis comment, the tags of FLAC and Ogg files. Reads a damaged one as far as possible. */
export function readVorbisComment(body: Uint8Array): MetadataRecord {
  const record: Record<string, string> = {};
  for (const entry of readEntries(body)) {
    const [name, text] = splitEntry(utf8Text(entry));
    const field = fields.get(name);
    if (field) record[field] ||= text.trim();
  }
  return cleanMetadata({ ...record, year: record.year?.slice(0, 4) });
}

const maxNameBytes = 256;

/** Entries about the encoder, which are replaced when saving. */
const encoderNames = ['', 'ENCODER', 'ENCODER_OPTIONS'];

/** The names of chapters, cue sheets and synchronized lyrics, which contain times. */
const timedNames = /^(CHAPTER\d|CUESHEET$|SYNCEDLYRICS$)/;

/** Returns the entries that no metadata field corresponds to, such as pictures, and additional values of fields. */
export function readForeignComments(body: Uint8Array): ForeignMetadata[] {
  const record = readVorbisComment(body);
  const parts: ForeignMetadata[] = [];
  const seen = new Set<string>();
  for (const entry of readEntries(body)) {
    const [name] = splitEntry(utf8Text(entry.subarray(0, maxNameBytes)));
    if (encoderNames.includes(name)) continue;
    const field = fields.get(name);
    const isFirst = field !== undefined && !seen.has(field);
    if (field) seen.add(field);
    if (isFirst && field === 'year') parts.push(...foreignDate(splitEntry(utf8Text(entry))[1]));
    if (isFirst) continue;
    const additionalTo = field ? { field, text: record[field] ?? '' } : undefined;
    const validFor = timedNames.test(name) ? 'same duration' : undefined;
    parts.push({ kind: 'vorbis-comment', id: '', body: entry.slice(), additionalTo, validFor });
  }
  return parts;
}

/** Names are case-insensitive, so they are converted to upper case. */
function splitEntry(entry: string): [name: string, text: string] {
  const equals = entry.indexOf('=');
  return [entry.slice(0, Math.max(0, equals)).toUpperCase(), entry.slice(equals + 1)];
}

function* readEntries(body: Uint8Array): Generator<Uint8Array> {
  const view = viewOf(body);
  if (body.length < 8) return;
  let at = 4 + view.getUint32(0, true);
  if (at + 4 > body.length) return;
  let left = view.getUint32(at, true);
  at += 4;
  for (; left > 0 && at + 4 <= body.length; left--) {
    const start = at + 4;
    at = start + view.getUint32(at, true);
    if (at > body.length) return;
    yield body.subarray(start, at);
  }
}

/** Builds a Vorbis comment. `vendor` is the name of the encoder. */
export function buildVorbisComment(
  meta: MetadataRecord,
  vendor = 'Quavelle',
  foreign?: readonly ForeignMetadata[],
): Uint8Array<ArrayBuffer> {
  const clean = cleanMetadata(meta);
  const record: MetadataRecord = { ...clean, year: fullDate(clean, foreign) };
  const entries = names
    .filter(([field]) => record[field])
    .map(([field, name]) => utf8Bytes(`${name}=${record[field]}`))
    .concat(
      foreignOfKind(foreign, 'vorbis-comment')
        .filter(({ additionalTo }) => !additionalTo || record[additionalTo.field] === additionalTo.text)
        .map(({ body }) => body),
    );
  const vendorBytes = utf8Bytes(vendor);
  const body = new ByteWriter('little-endian').u32(vendorBytes.length).bytes(vendorBytes).u32(entries.length);
  for (const entry of entries) body.u32(entry.length).bytes(entry);
  return body.finish();
}
