import type { MetadataRecord } from '../../audio/state';
import { ByteWriter } from './bytes';
import { cleanMetadata, fieldsByName, type TagNames } from './metadata';
import { buildBox, buildFullBox, readBoxes } from './mp4-boxes';
import { fourCc, utf8Bytes, utf8Text } from './text';

const atoms: TagNames = [
  ['title', '©nam'],
  ['artist', '©ART'],
  ['album', '©alb'],
  ['year', '©day'],
  ['genre', '©gen'],
  ['comment', '©cmt'],
];

const fields = fieldsByName(atoms);

/** An atom holds one box with a type, a locale and then the text. */
const textAt = 16;

export function readMp4Tags(bytes: Uint8Array): MetadataRecord {
  const record: Record<string, string> = {};
  for (const { type, start, end } of readBoxes(bytes, { moov: 0, udta: 0, meta: 4, ilst: 0 })) {
    const field = fields.get(type);
    if (!field || end - start < textAt || fourCc(bytes, start + 4) !== 'data') continue;
    record[field] = utf8Text(bytes.subarray(start + textAt, end));
  }
  return cleanMetadata({ ...record, year: record.year?.slice(0, 4) });
}

/** The user data of an MP4 file, or null when the record has nothing for it. */
export function buildMp4Tags(meta: MetadataRecord): Uint8Array<ArrayBuffer> | null {
  const record = cleanMetadata(meta);
  const items = atoms
    .filter(([field]) => record[field])
    .map(([field, atom]) => {
      const utf8AnyLocale = new ByteWriter('big-endian').u32(1).u32(0).finish();
      return buildBox(atom, buildBox('data', utf8AnyLocale, utf8Bytes(record[field])));
    });
  if (items.length === 0) return null;
  const handler = new ByteWriter('big-endian').u32(0).name('mdirappl').zeros(9).finish();
  return buildBox(
    'udta',
    buildFullBox('meta', 0, buildFullBox('hdlr', 0, handler), buildBox('ilst', ...items)),
  );
}
