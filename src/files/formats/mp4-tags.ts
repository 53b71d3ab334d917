import type { MetadataRecord } from '../../audio/state';
import { ByteWriter } from './bytes';
import {
  type ForeignMetadata,
  foreignDate,
  foreignOfKind,
  fullDate,
  joinValues,
  keepMultiValues,
} from './foreign-metadata';
import { cleanMetadata, fieldsByName } from './metadata';
import { mp4Atoms } from './mp4-atoms';
import { buildBox, buildFullBox, readBoxes } from './mp4-boxes';
import { utf8Bytes, utf8Text } from './text';

const fields = fieldsByName(mp4Atoms);

const pathToItems = { moov: 0, udta: 0, meta: 4, ilst: 0 };

/** The offset of the text in a data box, after the type and the locale. */
const textAt = 8;

export function readMp4Tags(bytes: Uint8Array): MetadataRecord {
  const record: Record<string, string> = {};
  for (const { type, start, end } of readBoxes(bytes, pathToItems)) {
    const field = fields.get(type);
    const values = field ? readValues(bytes.subarray(start, end)) : [];
    if (values.length > 0) record[field!] = joinValues(values);
  }
  return cleanMetadata({ ...record, year: record.year?.slice(0, 4) });
}

function readValues(atom: Uint8Array): string[] {
  return [...readBoxes(atom, {})]
    .filter(({ type }) => type === 'data')
    .map(({ start, end }) => utf8Text(atom.subarray(start + textAt, end)));
}

/** The name of the encoder, which is replaced when saving. */
const encoderAtom = '©too';

/**
 * Returns the atoms that no metadata field corresponds to, such as cover art and lyrics, and those with several values.
 */
export function readForeignAtoms(bytes: Uint8Array): ForeignMetadata[] {
  const parts: ForeignMetadata[] = [];
  let itemsEnd = 0;
  for (const { type, start, end } of readBoxes(bytes, pathToItems)) {
    if (type === 'ilst') itemsEnd = end;
    if (type === 'ilst' || end > itemsEnd || type === encoderAtom) continue;
    const field = fields.get(type);
    const values = field ? readValues(bytes.subarray(start, end)) : [];
    if (field === 'year') parts.push(...foreignDate(values[0] ?? ''));
    else if (!field || values.length > 1) {
      const replaces = field ? { field, text: joinValues(values) } : undefined;
      parts.push({ kind: 'mp4-atom', id: type, body: bytes.slice(start, end), replaces });
    }
  }
  return parts;
}

/** Builds the `udta` box with the tags of an MP4 file. Null: no metadata. */
export function buildMp4Tags(
  meta: MetadataRecord,
  foreign?: readonly ForeignMetadata[],
): Uint8Array<ArrayBuffer> | null {
  const clean = cleanMetadata(meta);
  const { parts, rest } = keepMultiValues(clean, foreignOfKind(foreign, 'mp4-atom'));
  const record: MetadataRecord = { ...rest, year: fullDate(clean, foreign) };
  const items = mp4Atoms
    .filter(([field]) => record[field])
    .map(([field, atom]) => {
      const utf8AnyLocale = new ByteWriter('big-endian').u32(1).u32(0).finish();
      return buildBox(atom, buildBox('data', utf8AnyLocale, utf8Bytes(record[field])));
    })
    .concat(parts.map(({ id, body }) => buildBox(id, body)));
  if (items.length === 0) return null;
  const handler = new ByteWriter('big-endian').u32(0).name('mdirappl').zeros(9).finish();
  return buildBox(
    'udta',
    buildFullBox('meta', 0, buildFullBox('hdlr', 0, handler), buildBox('ilst', ...items)),
  );
}
