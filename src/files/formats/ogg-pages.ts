import { viewOf } from './bytes';
import { FileWindow } from './file-window';
import { checksum } from './ogg-page';
import { fourCc } from './text';

/** A page as it stands in a file, from `start` up to `end`. */
export interface PlacedPage {
  readonly start: number;
  readonly end: number;
  readonly flags: number;
  readonly granule: number;
  readonly serial: number;
  /** How its body is cut into packets. */
  readonly lacing: Uint8Array<ArrayBuffer>;
  readonly body: Uint8Array<ArrayBuffer>;
}

const headerBytes = 27;
const longestPage = headerBytes + 255 + 255 * 255;

/** The pages whose checksum holds. */
export async function* readOggPages(file: Blob): AsyncGenerator<PlacedPage> {
  const window = new FileWindow(file);
  for (let at = 0; at + headerBytes <= file.size; ) {
    const bytes = window.peek(at, longestPage) ?? (await window.read(at, longestPage));
    const page = readPage(bytes, at);
    if (page) yield page;
    at = page ? page.end : at + nextPageAt(bytes);
  }
}

function readPage(bytes: Uint8Array, start: number): PlacedPage | null {
  if (fourCc(bytes, 0) !== 'OggS' || bytes.length < headerBytes) return null;
  const bodyAt = headerBytes + bytes[26];
  const length = bytes.subarray(headerBytes, bodyAt).reduce((sum, value) => sum + value, bodyAt);
  if (length > bytes.length) return null;
  const page = bytes.slice(0, length);
  const view = viewOf(page);
  const stated = view.getUint32(22, true);
  view.setUint32(22, 0);
  if (checksum(page) !== stated) return null;
  return {
    start,
    end: start + length,
    flags: page[5],
    granule: Number(view.getBigInt64(6, true)),
    serial: view.getUint32(14, true),
    lacing: page.subarray(headerBytes, bodyAt),
    body: page.subarray(bodyAt),
  };
}

/** How far away another page may begin. */
function nextPageAt(bytes: Uint8Array): number {
  for (let at = bytes.indexOf(0x4f, 1); at >= 0; at = bytes.indexOf(0x4f, at + 1)) {
    if (fourCc(bytes, at) === 'OggS' || at > bytes.length - 4) return at;
  }
  return bytes.length;
}
