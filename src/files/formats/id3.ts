import type { MetadataRecord } from '../../audio/state';
import { ByteWriter, joinBytes, viewOf } from './bytes';
import {
  type ForeignMetadata,
  foreignDate,
  foreignOfKind,
  fullDate,
  joinValues,
  keepMultiValues,
} from './foreign-metadata';
import {
  cleanMetadata,
  cleanTagText,
  customTagName,
  fieldsByName,
  metadataFields,
  type TagNames,
} from './metadata';
import { fourCc, latin1Text, terminatedText, utf8Bytes, utf8Text } from './text';
import { buildNeededXmp, readXmp, xmpOnlyFields } from './xmp';

/** Text frames of version 2.3. The comment has another type of frame. */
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

/** Fields without a standard frame, which are stored in user-defined text frames (TXXX). */
const userTextNames: TagNames = metadataFields
  .map(({ id }) => id)
  .filter((id) => id !== 'comment' && !xmpOnlyFields.includes(id) && !frameNames.some(([own]) => own === id))
  .map((id) => [id, customTagName(id)]);

const fieldsByUserTextName = fieldsByName(userTextNames);

/** The owner identifier of private frames that contain an XMP packet. */
const xmpOwner = 'XMP\0';

const headerBytes = 10;

/** Returns the size of the ID3v2 tag at the start of a file. 0: none. */
export function id3TagSize(bytes: Uint8Array): number {
  if (bytes.length < headerBytes || !fourCc(bytes, 0).startsWith('ID3')) return 0;
  const footer = bytes[5] & 0x10 ? headerBytes : 0;
  return headerBytes + readSynchsafe(bytes, 6) + footer;
}

/** Parses an ID3 tag of version 2.2, 2.3 or 2.4, from an MP3 file or an AIFF chunk. */
export function readId3(bytes: Uint8Array): MetadataRecord {
  const record: Record<string, string> = {};
  let xmp: MetadataRecord = {};
  for (const { id, body } of readFrames(bytes)) {
    if (id === 'PRIV' && fourCc(body, 0) === xmpOwner) xmp = readXmp(utf8Text(body.subarray(4)));
    const field = fieldOf(id, body);
    if (field && body.length > 1) record[field] ||= frameText(field, body);
  }
  return cleanMetadata({ ...xmp, ...record });
}

/** The size of a tag of version 1, which old MP3 files have at their end. */
export const id3v1Bytes = 128;

/** Parses a tag of version 1. */
export function readId3v1(bytes: Uint8Array): MetadataRecord {
  if (bytes.length < id3v1Bytes || !fourCc(bytes, 0).startsWith('TAG')) return {};
  const text = (start: number, end: number) => terminatedText(bytes.subarray(start, end));
  const [commentEnd, track, genre] = bytes.subarray(125);
  return cleanMetadata({
    title: text(3, 33),
    artist: text(33, 63),
    album: text(63, 93),
    year: text(93, 97),
    genre: genre === 255 ? '' : String(genre),
    comment: text(97, 127),
    track: commentEnd === 0 && track > 0 ? String(track) : '',
  });
}

/** The names of comments in which players store volumes, moods and the like. */
const playerComments = /^(iTun[A-Z]{4}$|iTunes_|Songs-DB_|MusicMatch_)/;

function fieldOf(id: string, body: Uint8Array): string | undefined {
  if (id === 'TXXX' || id === 'TXX') return fieldsByUserTextName.get(frameName(body, 1).toUpperCase());
  const field = fieldsByFrame.get(id) ?? fieldsByShortFrame.get(id);
  return field === 'comment' && playerComments.test(frameName(body, 4)) ? undefined : field;
}

/** Returns the name of a comment or of a user-defined text. */
function frameName(body: Uint8Array, nameAt: number): string {
  const start = textAfterName(body, nameAt);
  return cleanTagText(decodeText(body[0], body.subarray(nameAt, start)).replace(/\0+$/, ''));
}

/** Frames about the encoding or byte positions of a file, which are invalid in another one. */
const fileSpecificFrames = [
  'TLEN',
  'TSIZ',
  'TSSE',
  'MLLT',
  'ASPI',
  'SEEK',
  'RBUF',
  'ENCR',
  'GRID',
  'POSS',
  'AENC',
];

/** The conditions under which frames with times stay valid. All but chapters may contain positions in MP3 frames. */
const timedFrames: Readonly<Record<string, ForeignMetadata['validFor']>> = {
  CHAP: 'same duration',
  CTOC: 'same duration',
  SYLT: 'same length',
  SYTC: 'same length',
  ETCO: 'same length',
};

/** Frames of version 2.2 that only have another name in later versions. */
const upgradedNames = new Map([
  ['COM', 'COMM'],
  ['POP', 'POPM'],
  ['TCP', 'TCMP'],
  ['TP3', 'TPE3'],
  ['TP4', 'TPE4'],
  ['TPA', 'TPOS'],
  ['TPB', 'TPUB'],
  ['TRC', 'TSRC'],
  ['TS2', 'TSO2'],
  ['TSA', 'TSOA'],
  ['TSC', 'TSOC'],
  ['TSP', 'TSOP'],
  ['TST', 'TSOT'],
  ['TT1', 'TIT1'],
  ['TT3', 'TIT3'],
  ['TXT', 'TEXT'],
  ['TXX', 'TXXX'],
  ['UFI', 'UFID'],
  ['ULT', 'USLT'],
  ['WXX', 'WXXX'],
]);

/**
 * Returns the frames that no metadata field corresponds to, such as pictures and lyrics, and those with several values.
 */
export function readForeignFrames(bytes: Uint8Array): ForeignMetadata[] {
  const kind = bytes[3] === 4 ? 'id3v2.4' : 'id3v2.3';
  const known = new Set<string>();
  const parts: ForeignMetadata[] = [];
  let dayAndMonth = '';
  for (const { id, body, isOpaque } of readFrames(bytes)) {
    const field = fieldOf(id, body);
    const isAdditionalComment = field === 'comment' && known.has(field);
    if (field && !known.has(field) && !isOpaque && valuesOf(field, body).length > 1) {
      const name = frameNames.find(([own]) => own === field)?.[1] ?? 'TXXX';
      const replaces = { field, text: frameText(field, body) };
      parts.push({ kind, id: name, body: body.slice(), replaces });
    }
    if (field) known.add(field);
    if (id === 'TDRC') parts.push(...foreignDate(cleanTagText(decodeText(body[0], body.subarray(1)))));
    if (id === 'TDAT') {
      dayAndMonth = decodeText(body[0], body.subarray(1));
      continue;
    }
    if (isOpaque || fileSpecificFrames.includes(id) || (field && !isAdditionalComment)) continue;
    if (id === 'PRIV' && fourCc(body, 0) === xmpOwner) {
      parts.push({ kind: 'xmp', id: '', body: body.slice(4) });
    } else if (id === 'PIC') {
      parts.push({ kind, id: 'APIC', body: buildPicture(body) });
    } else if (id.length === 4 || upgradedNames.has(id)) {
      parts.push({ kind, id: upgradedNames.get(id) ?? id, body: body.slice(), validFor: timedFrames[id] });
    }
  }
  // Version 2.3 stores the day and the month apart from the year.
  const [, day, month] = /^(\d\d)(0[1-9]|1[0-2])/.exec(dayAndMonth) ?? [];
  const year = month && readId3(bytes).year;
  if (year?.length === 4) parts.push(...foreignDate(`${year}-${month}-${day}`));
  return parts;
}

/** Converts a picture frame of version 2.2, whose format is three letters instead of a MIME type. */
function buildPicture(body: Uint8Array): Uint8Array<ArrayBuffer> {
  // Frames with this name in later versions may have a MIME type.
  if (latin1Text(body.subarray(1, 7)) === 'image/') return body.slice();
  const kind = latin1Text(body.subarray(1, 4)).toLowerCase();
  const type = kind === '-->' ? kind : `image/${kind === 'jpg' ? 'jpeg' : kind}`;
  return joinBytes([body.subarray(0, 1), utf8Bytes(`${type}\0`), body.subarray(4)]);
}

interface Frame {
  readonly id: string;
  readonly body: Uint8Array;
  /** Whether the frame is compressed or encrypted. */
  readonly isOpaque: boolean;
}

function* readFrames(bytes: Uint8Array): Generator<Frame> {
  const version = bytes[3];
  const flags = bytes[5];
  let tag = bytes.subarray(headerBytes, id3TagSize(bytes));
  const isUnsynchronised = (flags & 0x80) !== 0;
  if (isUnsynchronised && version < 4) tag = removeUnsynchronisation(tag);
  const idLength = version === 2 ? 3 : 4;
  const frameHeaderBytes = version === 2 ? 6 : 10;
  let at = version > 2 && flags & 0x40 ? extendedHeaderSize(tag, version) : 0;
  while (at + frameHeaderBytes <= tag.length) {
    // Some versions of iTunes write the names of version 2.2 into later ones.
    const id = latin1Text(tag.subarray(at, at + idLength)).replace(/\0$/, '');
    if (!/^[A-Z0-9]{3,4}$/.test(id)) return;
    const size = frameSize(tag, at + idLength, version);
    const frameFlags = version === 4 ? tag[at + 9] : 0;
    const isOpaque = (version === 3 && (tag[at + 9] & 0xc0) !== 0) || (frameFlags & 0x0c) !== 0;
    at += frameHeaderBytes;
    const stored = tag.subarray(at, at + size);
    at += size;
    // Version 2.4 applies unsynchronisation to each frame, and may store the length before the body.
    const body =
      version === 4 && (isUnsynchronised || frameFlags & 2) ? removeUnsynchronisation(stored) : stored;
    yield { id, body: frameFlags & 1 ? body.subarray(4) : body, isOpaque };
  }
}

function readSynchsafe(bytes: Uint8Array, at: number): number {
  return (bytes[at] << 21) | (bytes[at + 1] << 14) | (bytes[at + 2] << 7) | bytes[at + 3];
}

function frameSize(tag: Uint8Array, at: number, version: number): number {
  if (version === 2) return (tag[at] << 16) | (tag[at + 1] << 8) | tag[at + 2];
  const plain = viewOf(tag).getUint32(at);
  if (version === 3) return plain;
  const size = readSynchsafe(tag, at);
  // Some programs write plain sizes into version 2.4, too.
  const bodyAt = at + 6;
  return !isFrameEnd(tag, bodyAt + size) && isFrameEnd(tag, bodyAt + plain) ? plain : size;
}

/** Whether another frame, padding or the end of the tag follows. */
function isFrameEnd(tag: Uint8Array, at: number): boolean {
  return at <= tag.length && /^([A-Z0-9]{3}[A-Z0-9\0]|\0*)$/.test(latin1Text(tag.subarray(at, at + 4)));
}

function extendedHeaderSize(tag: Uint8Array, version: number): number {
  if (tag.length < 4) return 0;
  return version === 4 ? readSynchsafe(tag, 0) : viewOf(tag).getUint32(0) + 4;
}

/** Reverts unsynchronisation: removes the zeros that prevent false MPEG sync words. */
function removeUnsynchronisation(bytes: Uint8Array): Uint8Array {
  return bytes.filter((byte, i) => byte !== 0 || bytes[i - 1] !== 0xff);
}

function frameText(field: string, body: Uint8Array): string {
  const text = joinValues(valuesOf(field, body));
  if (field === 'year') return text.slice(0, 4);
  return field === 'genre' ? text.replace(/^\((\d+)\)$/, '$1') : text;
}

/** Splits a frame at zeros into its values. Comments and dates only have one value, so zeros in them are ignored. */
function valuesOf(field: string, body: Uint8Array): string[] {
  const start =
    field === 'comment'
      ? textAfterName(body, 4)
      : userTextNames.some(([free]) => free === field)
        ? textAfterName(body, 1)
        : 1;
  const text = decodeText(body[0], body.subarray(start));
  if (field === 'comment' || field === 'year') return [cleanTagText(text)];
  return text.split('\0').filter((value) => value.trim());
}

/** Returns the start of the text after a null-terminated description. */
function textAfterName(body: Uint8Array, nameAt: number): number {
  const width = body[0] === 1 || body[0] === 2 ? 2 : 1;
  let at = nameAt;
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

/** Padding in MP3 files, so that other programs can change the tag without rewriting the file. */
export const tagPadding = 256;

/** The limit of a synchsafe integer. */
const maxTagBytes = 2 ** 28;

/**
 * Builds an ID3 tag with `padding` zeros at the end. Null: no metadata. Uses version 2.3, which every program reads,
 * unless there are foreign frames of 2.4.
 */
export function buildId3Tag(
  meta: MetadataRecord,
  padding = 0,
  foreign?: readonly ForeignMetadata[],
): Uint8Array<ArrayBuffer> | null {
  const record = cleanMetadata(meta);
  const { parts, rest } = keepMultiValues(record, foreignOfKind(foreign, 'id3v2.3', 'id3v2.4'));
  const version = parts.some(({ kind }) => kind === 'id3v2.4') ? 4 : 3;
  const frames = new ByteWriter('big-endian');
  const add = (id: string, body: Uint8Array) => {
    frames.name(id);
    if (version === 4) frames.bytes(buildSynchsafe(body.length));
    else frames.u32(body.length);
    frames.u16(0).bytes(body);
  };
  for (const [field, name] of frameNames) {
    if (rest[field] && (name !== 'TYER' || version === 3)) add(name, buildText(rest[field]));
  }
  const date = fullDate(record, foreign);
  const [, month, day] = /^\d{4}-(\d\d)-(\d\d)/.exec(date) ?? [];
  if (date && version === 4) add('TDRC', buildText(date));
  else if (day) add('TDAT', buildText(day + month));
  if (record.comment) add('COMM', buildText(record.comment, { language: 'eng', name: '' }));
  for (const [field, name] of userTextNames) {
    if (rest[field]) add('TXXX', buildText(rest[field], { name }));
  }
  const xmp = buildNeededXmp(record, foreign);
  if (xmp) add('PRIV', joinBytes([utf8Bytes(xmpOwner), xmp]));
  for (const { id, body } of parts) if (frames.length + body.length < maxTagBytes / 2) add(id, body);
  if (frames.length === 0) return null;
  return new ByteWriter('big-endian')
    .name('ID3')
    .bytes([version, 0, 0])
    .bytes(buildSynchsafe(frames.length + padding))
    .bytes(frames.finish())
    .zeros(padding)
    .finish();
}

function buildSynchsafe(size: number): number[] {
  return [21, 14, 7, 0].map((shift) => (size >> shift) & 0x7f);
}

/**
 * Builds the body of a text frame in Latin-1 if possible, or else UTF-16. Comments and user-defined texts have a name
 * before the text.
 */
function buildText(
  text: string,
  { language = '', name }: { language?: string; name?: string } = {},
): Uint8Array<ArrayBuffer> {
  const isUtf16 = [...text].some((character) => character > 'ÿ');
  const body = new ByteWriter('little-endian').u8(isUtf16 ? 1 : 0).name(language);
  const add = (part: string) => {
    if (!isUtf16) return body.name(part);
    body.u16(0xfeff);
    for (let i = 0; i < part.length; i++) body.u16(part.charCodeAt(i));
    return body;
  };
  if (name !== undefined) add(name).zeros(isUtf16 ? 2 : 1);
  return add(text).finish();
}
