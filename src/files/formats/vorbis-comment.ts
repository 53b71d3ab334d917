import type { MetadataRecord } from '../../audio/state';
import { ByteWriter, viewOf } from './bytes';
import { cleanMetadata, fieldsByName, type TagNames } from './metadata';
import { utf8Bytes, utf8Text } from './text';

const names: TagNames = [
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
];

const fields = fieldsByName([...names, ['comment', 'DESCRIPTION'], ['year', 'YEAR']]);

/** The texts that FLAC and Ogg files carry. What a damaged block still holds is kept. */
export function readVorbisComment(body: Uint8Array): MetadataRecord {
  const record: Record<string, string> = {};
  for (const entry of readEntries(body)) {
    const equals = entry.indexOf('=');
    const field = fields.get(entry.slice(0, Math.max(0, equals)).toUpperCase());
    if (field) record[field] ||= entry.slice(equals + 1).trim();
  }
  return cleanMetadata({ ...record, year: record.year?.slice(0, 4) });
}

function* readEntries(body: Uint8Array): Generator<string> {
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
    yield utf8Text(body.subarray(start, at));
  }
}

/** The same block for a file that this program, or an encoder named as its vendor, writes. */
export function buildVorbisComment(meta: MetadataRecord, vendor = 'Quavelle'): Uint8Array<ArrayBuffer> {
  const record = cleanMetadata(meta);
  const entries = names
    .filter(([field]) => record[field])
    .map(([field, name]) => utf8Bytes(`${name}=${record[field]}`));
  const vendorBytes = utf8Bytes(vendor);
  const body = new ByteWriter('little-endian').u32(vendorBytes.length).bytes(vendorBytes).u32(entries.length);
  for (const entry of entries) body.u32(entry.length).bytes(entry);
  return body.finish();
}
