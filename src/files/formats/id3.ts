import type { MetadataRecord } from '../../audio/state';
import { ByteWriter, viewOf } from './bytes';
import { cleanMetadata, cleanTagText, fieldsByName, type TagNames } from './metadata';
import { fourCc, latin1Text, utf8Bytes, utf8Text } from './text';
import { buildXmpPacket, hasXmpOnlyFields, readXmp } from './xmp';

/** The text frames, named as in version 2.3. The comment has a frame of its own kind. */
const frameNames: TagNames = [
  ['title', 'TIT2'],
  ['artist', 'TPE1'],
  ['album', 'TALB'],
  ['year', 'TYER'],
  ['genre', 'TCON'],
  ['track', 'TRCK'],
  ['albumArtist', 'TPE2'],
  ['composer', 'TCOM'],
  ['copyright', 'TCOP'],
  ['bpm', 'TBPM'],
  ['key', 'TKEY'],
];

const fieldsByFrame = fieldsByName([...frameNames, ['year', 'TDRC'], ['comment', 'COMM']]);

const fieldsByShortFrame = fieldsByName([
  ['title', 'TT2'],
  ['artist', 'TP1'],
  ['album', 'TAL'],
  ['year', 'TYE'],
  ['genre', 'TCO'],
  ['comment', 'COM'],
  ['track', 'TRK'],
  ['albumArtist', 'TP2'],
  ['composer', 'TCM'],
  ['copyright', 'TCR'],
  ['bpm', 'TBP'],
  ['key', 'TKE'],
]);

/** A private frame's body that holds an XMP packet begins with this. */
const xmpOwner = 'XMP\0';

const headerBytes = 10;

/** The length of the ID3v2 tag that a file begins with, 0 without one. */
export function id3TagSize(bytes: Uint8Array): number {
  if (bytes.length < headerBytes || !fourCc(bytes, 0).startsWith('ID3')) return 0;
  const footer = bytes[5] & 0x10 ? headerBytes : 0;
  return headerBytes + sevenBitSize(bytes, 6) + footer;
}

/** The tag that MP3 files begin with, and that AIFF files hold in a chunk: versions 2.2, 2.3 and 2.4. */
export function readId3(bytes: Uint8Array): MetadataRecord {
  const record: Record<string, string> = {};
  let xmp: MetadataRecord = {};
  for (const { id, body } of readFrames(bytes)) {
    if (id === 'PRIV' && fourCc(body, 0) === xmpOwner) xmp = readXmp(utf8Text(body.subarray(4)));
    const field = fieldsByFrame.get(id) ?? fieldsByShortFrame.get(id);
    if (field && body.length > 1) record[field] ||= frameText(field, body);
  }
  return cleanMetadata({ ...xmp, ...record });
}

interface Frame {
  readonly id: string;
  readonly body: Uint8Array;
}

function* readFrames(bytes: Uint8Array): Generator<Frame> {
  const version = bytes[3];
  const flags = bytes[5];
  let tag = bytes.subarray(headerBytes, id3TagSize(bytes));
  const escaped = (flags & 0x80) !== 0;
  if (escaped && version < 4) tag = unescapeSync(tag);
  const idLength = version === 2 ? 3 : 4;
  const frameHeaderBytes = version === 2 ? 6 : 10;
  let at = version > 2 && flags & 0x40 ? extendedHeaderSize(tag, version) : 0;
  while (at + frameHeaderBytes <= tag.length) {
    const id = latin1Text(tag.subarray(at, at + idLength));
    if (!/^[A-Z0-9]+$/.test(id)) return;
    const size = frameSize(tag, at + idLength, version);
    const frameFlags = version === 4 ? tag[at + 9] : 0;
    at += frameHeaderBytes;
    const stored = tag.subarray(at, at + size);
    at += size;
    // Version 2.4 escapes frame by frame, and may put the length before the body.
    const body = version === 4 && (escaped || frameFlags & 2) ? unescapeSync(stored) : stored;
    yield { id, body: frameFlags & 1 ? body.subarray(4) : body };
  }
}

function sevenBitSize(bytes: Uint8Array, at: number): number {
  return (bytes[at] << 21) | (bytes[at + 1] << 14) | (bytes[at + 2] << 7) | bytes[at + 3];
}

function frameSize(tag: Uint8Array, at: number, version: number): number {
  if (version === 2) return (tag[at] << 16) | (tag[at + 1] << 8) | tag[at + 2];
  return version === 4 ? sevenBitSize(tag, at) : viewOf(tag).getUint32(at);
}

function extendedHeaderSize(tag: Uint8Array, version: number): number {
  if (tag.length < 4) return 0;
  return version === 4 ? sevenBitSize(tag, 0) : viewOf(tag).getUint32(0) + 4;
}

/** Takes out the zeros that keep a tag's bytes from looking like the start of an MPEG frame. */
function unescapeSync(bytes: Uint8Array): Uint8Array {
  return bytes.filter((byte, i) => byte !== 0 || bytes[i - 1] !== 0xff);
}

function frameText(field: string, body: Uint8Array): string {
  const encoding = body[0];
  const start = field === 'comment' ? commentStart(body, encoding) : 1;
  const text = cleanTagText(decodeText(encoding, body.subarray(start)));
  if (field === 'year') return text.slice(0, 4);
  return field === 'genre' ? text.replace(/^\((\d+)\)$/, '$1') : text;
}

/** A comment's text comes after its language and a short description that ends with a zero. */
function commentStart(body: Uint8Array, encoding: number): number {
  const width = encoding === 1 || encoding === 2 ? 2 : 1;
  let at = 4;
  while (at < body.length && (body[at] !== 0 || (width === 2 && body[at + 1] !== 0))) at += width;
  return at + width;
}

function decodeText(encoding: number, bytes: Uint8Array): string {
  if (encoding === 3) return utf8Text(bytes);
  if (encoding !== 1 && encoding !== 2) return latin1Text(bytes);
  const bigEndian = encoding === 2 || (bytes[0] === 0xfe && bytes[1] === 0xff);
  const whole = bytes.subarray(0, bytes.length & ~1);
  return new TextDecoder(bigEndian ? 'utf-16be' : 'utf-16le').decode(whole);
}

/** An ID3v2.3 tag followed by `padding` zeros, or null when the record has nothing for it. */
export function buildId3Tag(meta: MetadataRecord, padding = 0): Uint8Array<ArrayBuffer> | null {
  const record = cleanMetadata(meta);
  const frames = new ByteWriter('big-endian');
  const add = (id: string, body: Uint8Array) => frames.name(id).u32(body.length).u16(0).bytes(body);
  for (const [field, name] of frameNames) {
    if (record[field]) add(name, buildText(record[field]));
  }
  if (record.comment) add('COMM', buildText(record.comment, true));
  const xmp = hasXmpOnlyFields(record) ? buildXmpPacket(record) : null;
  if (xmp) add('PRIV', utf8Bytes(xmpOwner + xmp));
  if (frames.length === 0) return null;
  const size = frames.length + padding;
  return new ByteWriter('big-endian')
    .name('ID3')
    .bytes([3, 0, 0])
    .bytes([21, 14, 7, 0].map((shift) => (size >> shift) & 0x7f))
    .bytes(frames.finish())
    .zeros(padding)
    .finish();
}

/** A text frame's body: Latin-1 where it can be, else UTF-16. A comment has a language and no description. */
function buildText(text: string, comment = false): Uint8Array<ArrayBuffer> {
  const units = Array.from({ length: text.length }, (_, i) => text.charCodeAt(i));
  const wide = units.some((unit) => unit > 0xff);
  const body = new ByteWriter('little-endian').u8(wide ? 1 : 0);
  if (comment) body.name('eng').bytes(wide ? [0xff, 0xfe, 0, 0] : [0]);
  if (!wide) return body.bytes(units).finish();
  body.u16(0xfeff);
  for (const unit of units) body.u16(unit);
  return body.finish();
}
