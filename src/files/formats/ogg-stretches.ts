import { viewOf } from './bytes';
import { FileWindow } from './file-window';
import { checksum, continuedPacket } from './ogg-page';
import type { Stretch } from './stretches';
import { fourCc, latin1Text } from './text';

interface PagePlace {
  readonly start: number;
  readonly end: number;
  /** Where its packets begin. */
  readonly body: number;
  readonly flags: number;
  readonly granule: number;
}

/**
 * The sound stretches of an Ogg file: pages without damage that follow each other, behind the stream's headers. Their
 * time stamps tell where they belong.
 */
export async function findOggStretches(file: Blob): Promise<Stretch[]> {
  const sounds: Blob[] = [];
  let headerEnd = 0;
  let start = 0;
  let end = 0;
  for await (const page of readPages(file)) {
    if (page.start > end && end > start) sounds.push(file.slice(start, end));
    // A packet whose beginning is lost would be taken for a whole one.
    if (page.start > end || start === end) start = page.flags & continuedPacket ? page.end : page.start;
    if (page.granule === 0 && sounds.length === 0) headerEnd = page.end;
    end = page.end;
  }
  if (sounds.length === 0) return [{ file, start: null }];
  const headers = file.slice(0, headerEnd);
  const [first, ...others] = [...sounds, file.slice(start, end)];
  return [first, ...others.map((sound) => new Blob([headers, sound]))].map((part) => ({
    file: part,
    start: null,
  }));
}

/** What marks FLAC in its first packet, and stands before what every FLAC file begins with. */
const flacMark = '\x7fFLAC';
const flacMarkBytes = 9;

/** A FLAC stream that lies in an Ogg file, as a file of its own. Null for any other stream. */
export async function unwrapOggFlac(file: Blob): Promise<Blob | null> {
  const first = new Uint8Array(await file.slice(0, longestHeader + flacMark.length).arrayBuffer());
  if (!latin1Text(first.subarray(headerBytes + first[26])).startsWith(flacMark)) return null;
  const packets: Uint8Array<ArrayBuffer>[] = [];
  const window = new FileWindow(file);
  for await (const { start, body, end } of readPages(file)) {
    // The first page is damaged.
    if (packets.length === 0 && start > 0) return null;
    const bytes = (await window.read(body, end - body)).slice();
    packets.push(packets.length === 0 ? bytes.subarray(flacMarkBytes) : bytes);
  }
  return packets.length > 0 ? new Blob(packets) : null;
}

const headerBytes = 27;
const longestHeader = headerBytes + 255;
const longestPage = longestHeader + 255 * 255;

/** The pages whose checksum holds. */
async function* readPages(file: Blob): AsyncGenerator<PagePlace> {
  const window = new FileWindow(file);
  for (let at = 0; at + headerBytes <= file.size; ) {
    const bytes = window.peek(at, longestPage) ?? (await window.read(at, longestPage));
    const page = readPage(bytes, at);
    if (page) yield page;
    at = page ? page.end : at + nextPageAt(bytes);
  }
}

function readPage(bytes: Uint8Array, start: number): PagePlace | null {
  if (fourCc(bytes, 0) !== 'OggS' || bytes.length < headerBytes) return null;
  const view = viewOf(bytes);
  const body = headerBytes + bytes[26];
  const end = bytes.subarray(headerBytes, body).reduce((sum, length) => sum + length, body);
  if (end > bytes.length) return null;
  const page = bytes.slice(0, end);
  viewOf(page).setUint32(22, 0);
  if (checksum(page) !== view.getUint32(22, true)) return null;
  const granule = Number(view.getBigInt64(6, true));
  return { start, end: start + end, body: start + body, flags: bytes[5], granule };
}

/** How far away another page may begin. */
function nextPageAt(bytes: Uint8Array): number {
  for (let at = bytes.indexOf(0x4f, 1); at >= 0; at = bytes.indexOf(0x4f, at + 1)) {
    if (fourCc(bytes, at) === 'OggS' || at > bytes.length - 4) return at;
  }
  return bytes.length;
}
