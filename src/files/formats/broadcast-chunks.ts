import type { MetadataRecord } from '../../audio/state';
import { ByteWriter, viewOf } from './bytes';
import { buildChunk } from './chunks';
import { type ForeignMetadata, foreignOfKind } from './foreign-metadata';
import { cleanMetadata } from './metadata';
import { fitText, terminatedText, utf8Bytes } from './text';

/** Consecutive text fields of fixed width. */
type Layout = readonly (readonly [field: string, width: number])[];

const bextLayout: Layout = [
  ['bextDescription', 256],
  ['bextOriginator', 32],
  ['bextOriginatorRef', 32],
  ['bextDate', 10],
  ['bextTime', 8],
];
const timeReferenceAt = 338;
const umidAt = 348;
const umidBytes = 64;
const codingHistoryAt = 602;

/** Starts at offset 4. The producer is the program that writes the chunk, not a metadata field. */
const cartLayout: Layout = [
  ['title', 64],
  ['artist', 64],
  ['cartCutId', 64],
  ['cartClientId', 64],
  ['cartCategory', 64],
  ['cartClassification', 64],
  ['cartOutCue', 64],
  ['cartStartDate', 10],
  ['cartStartTime', 8],
  ['cartEndDate', 10],
  ['cartEndTime', 8],
  ['producer', 64],
  ['producerVersion', 64],
  ['cartUserDef', 64],
];
/** The reference level and eight timers, such as the start of the next spot. */
const cartTimersAt = 680;
const cartTimersBytes = 68;
const cartUrlAt = 1024;
const cartUrlWidth = 1024;
const tagTextAt = cartUrlAt + cartUrlWidth;

/** Parses the Broadcast Wave extension (bext chunk). */
export function readBext(body: Uint8Array): MetadataRecord {
  if (body.length < timeReferenceAt + 8) return {};
  // A BigInt, since some programs write more samples than a number represents exactly.
  const timeReference = viewOf(body).getBigUint64(timeReferenceAt, true);
  return cleanMetadata({
    ...readLayout(body, 0, bextLayout),
    bextTimeRef: timeReference || '',
    bextCodingHistory: terminatedText(body.subarray(codingHistoryAt)),
  });
}

/** Returns the UMID (unique material identifier), if any. */
export function readUmid(body: Uint8Array): ForeignMetadata[] {
  const umid = body.slice(umidAt, umidAt + umidBytes);
  return nonEmptyField(umid, umidBytes, { kind: 'umid', id: '' });
}

/** Returns the content of a field of fixed width, unless it is missing or all zeros. */
function nonEmptyField(
  body: Uint8Array<ArrayBuffer>,
  bytes: number,
  part: Omit<ForeignMetadata, 'body'>,
): ForeignMetadata[] {
  return body.length === bytes && body.some((byte) => byte !== 0) ? [{ ...part, body }] : [];
}

export function buildBext(
  record: MetadataRecord,
  foreign?: readonly ForeignMetadata[],
): Uint8Array<ArrayBuffer> | null {
  const [umid] = foreignOfKind(foreign, 'umid');
  if (!umid && !Object.keys(record).some((field) => field.startsWith('bext'))) return null;
  const timeReference = BigInt(/^\d+/.exec(record.bextTimeRef ?? '')?.[0] ?? 0);
  const body = new ByteWriter('little-endian');
  writeLayout(body, bextLayout, record);
  body
    .u32(Number(timeReference & 0xffff_ffffn))
    .u32(Number((timeReference >> 32n) & 0xffff_ffffn))
    .u16(1)
    .bytes(umid?.body ?? [])
    .zeros(codingHistoryAt - body.length)
    .bytes(trailingText(record.bextCodingHistory));
  return buildChunk('bext', body.finish());
}

/** Parses the cart chunk, in which radio playout systems store data about a spot. */
export function readCart(body: Uint8Array): MetadataRecord {
  if (body.length < cartUrlAt) return {};
  return cleanMetadata({
    ...readLayout(body, 4, cartLayout),
    cartUrl: terminatedText(body.subarray(cartUrlAt, tagTextAt)),
    cartTagText: terminatedText(body.subarray(tagTextAt)),
  });
}

/** Returns the timers of the cart chunk, if any. */
export function readCartTimers(body: Uint8Array): ForeignMetadata[] {
  const timers = body.slice(cartTimersAt, cartTimersAt + cartTimersBytes);
  return nonEmptyField(timers, cartTimersBytes, { kind: 'cart-timers', id: '', validFor: 'same length' });
}

/** Converts the timers to another sample rate. */
export function resampleCartTimers(
  body: Uint8Array<ArrayBuffer>,
  from: number,
  to: number,
): Uint8Array<ArrayBuffer> {
  const resampled = body.slice();
  const view = viewOf(resampled);
  // After the level, each timer consists of a four-letter name and a frame.
  for (let at = 8; at + 4 <= body.length; at += 8) {
    view.setUint32(at, Math.round((view.getUint32(at, true) * to) / from), true);
  }
  return resampled;
}

export function buildCart(
  record: MetadataRecord,
  foreign?: readonly ForeignMetadata[],
): Uint8Array<ArrayBuffer> | null {
  const [timers] = foreignOfKind(foreign, 'cart-timers');
  if (!timers && !Object.keys(record).some((field) => field.startsWith('cart'))) return null;
  const body = new ByteWriter('little-endian').name('0101');
  writeLayout(body, cartLayout, { ...record, producer: 'Quavelle', producerVersion: '1.0' });
  body
    .bytes(timers?.body ?? [])
    .zeros(cartUrlAt - body.length)
    .bytes(fitText(record.cartUrl ?? '', cartUrlWidth))
    .bytes(trailingText(record.cartTagText));
  return buildChunk('cart', body.finish());
}

function readLayout(body: Uint8Array, start: number, layout: Layout): Record<string, string> {
  const record: Record<string, string> = {};
  let at = start;
  for (const [field, width] of layout) {
    record[field] = terminatedText(body.subarray(at, (at += width)));
  }
  return record;
}

function writeLayout(body: ByteWriter, layout: Layout, record: Readonly<Record<string, string>>): void {
  for (const [field, width] of layout) {
    const text = record[field] ?? '';
    // Field recorders list their tracks in lines, which other programs parse. Keeps LF only if CRLF doesn't fit.
    const lines = toCrLf(text);
    body.bytes(fitText(utf8Bytes(lines).length <= width ? lines : text, width));
  }
}

/** The text at the end of a chunk, which has no fixed width. */
function trailingText(text = ''): Uint8Array<ArrayBuffer> {
  return utf8Bytes(text && `${toCrLf(text)}\r\n`);
}

/** Converts line breaks to CRLF, as the broadcast standards require. */
function toCrLf(text: string): string {
  return text.replace(/\r\n|\r|\n/g, '\r\n');
}
