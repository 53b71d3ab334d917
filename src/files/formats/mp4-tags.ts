import type { MetadataRecord } from '../../audio/state';
import { ByteWriter } from './bytes';
import { dateOf, type ForeignPart, keepDate, partsAt } from './foreign-parts';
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

/** The fields that an MP4 file has room for. */
export const mp4Fields: readonly string[] = atoms.map(([field]) => field);

const pathToItems = { moov: 0, udta: 0, meta: 4, ilst: 0 };

/** An atom holds one box with a type, a locale and then the text. */
const textAt = 16;

export function readMp4Tags(bytes: Uint8Array): MetadataRecord {
  const record: Record<string, string> = {};
  for (const { type, start, end } of readBoxes(bytes, pathToItems)) {
    const field = fields.get(type);
    if (!field || end - start < textAt || fourCc(bytes, start + 4) !== 'data') continue;
    record[field] = utf8Text(bytes.subarray(start + textAt, end));
  }
  return cleanMetadata({ ...record, year: record.year?.slice(0, 4) });
}

/** What encoders write about themselves. */
const encoderAtom = '©too';

/** The items that no field stands for, such as the cover picture and lyrics. */
export function readForeignAtoms(bytes: Uint8Array): ForeignPart[] {
  const parts: ForeignPart[] = [];
  let itemsEnd = 0;
  for (const { type, start, end } of readBoxes(bytes, pathToItems)) {
    if (type === 'ilst') itemsEnd = end;
    else if (type === '©day') parts.push(...keepDate(utf8Text(bytes.subarray(start + textAt, end))));
    else if (end <= itemsEnd && !fields.has(type) && type !== encoderAtom) {
      parts.push({ place: 'mp4-atom', id: type, body: bytes.slice(start, end) });
    }
  }
  return parts;
}

/** The user data of an MP4 file, or null when there is nothing for it. */
export function buildMp4Tags(
  meta: MetadataRecord,
  foreign?: readonly ForeignPart[],
): Uint8Array<ArrayBuffer> | null {
  const clean = cleanMetadata(meta);
  const record: MetadataRecord = { ...clean, year: dateOf(clean, foreign) };
  const items = atoms
    .filter(([field]) => record[field])
    .map(([field, atom]) => {
      const utf8AnyLocale = new ByteWriter('big-endian').u32(1).u32(0).finish();
      return buildBox(atom, buildBox('data', utf8AnyLocale, utf8Bytes(record[field])));
    })
    .concat(partsAt(foreign, 'mp4-atom').map(({ id, body }) => buildBox(id, body)));
  if (items.length === 0) return null;
  const handler = new ByteWriter('big-endian').u32(0).name('mdirappl').zeros(9).finish();
  return buildBox(
    'udta',
    buildFullBox('meta', 0, buildFullBox('hdlr', 0, handler), buildBox('ilst', ...items)),
  );
}
