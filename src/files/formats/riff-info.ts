import type { MetadataRecord } from '../../audio/state';
import { ByteWriter } from './bytes';
import { buildChunk, readChunks } from './chunks';
import { type ForeignMetadata, foreignOfKind } from './foreign-metadata';
import { cleanMetadata, fieldsByName, type TagNames } from './metadata';
import { terminatedText, utf8Bytes } from './text';

const names: TagNames = [
  ['title', 'INAM'],
  ['artist', 'IART'],
  ['album', 'IPRD'],
  ['year', 'ICRD'],
  ['genre', 'IGNR'],
  ['comment', 'ICMT'],
  ['track', 'ITRK'],
  ['copyright', 'ICOP'],
  ['engineer', 'IENG'],
  ['technician', 'ITCH'],
  ['software', 'ISFT'],
  ['subject', 'ISBJ'],
  ['keywords', 'IKEY'],
  ['source', 'ISRC'],
];
const fields = fieldsByName(names);

/** Parses the INFO list of a WAV file. */
export function readInfo(list: Uint8Array): MetadataRecord {
  const record: Record<string, string> = {};
  for (const { id, body } of readChunks(list, true, 4)) {
    const field = fields.get(id);
    if (field) record[field] = terminatedText(body);
  }
  return cleanMetadata(record);
}

/** Returns the entries that no metadata field corresponds to. */
export function readForeignInfo(list: Uint8Array): ForeignMetadata[] {
  return Array.from(readChunks(list, true, 4))
    .filter(({ id }) => !fields.has(id))
    .map(({ id, body }) => ({ kind: 'info', id, body: body.slice() }));
}

/** Builds an INFO list. Null: empty. */
export function buildInfo(
  record: MetadataRecord,
  foreign?: readonly ForeignMetadata[],
): Uint8Array<ArrayBuffer> | null {
  const list = new ByteWriter('little-endian').name('INFO');
  for (const [field, name] of names) {
    if (record[field]) list.bytes(buildChunk(name, utf8Bytes(`${record[field]}\0`)));
  }
  for (const { id, body } of foreignOfKind(foreign, 'info')) list.bytes(buildChunk(id, body));
  return list.length > 4 ? buildChunk('LIST', list.finish()) : null;
}
