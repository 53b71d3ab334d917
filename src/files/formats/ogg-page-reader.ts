import type { ReadingWatcher } from '../decode/packet-run';
import { readBytes, viewOf } from './bytes';
import { FileWindow } from './file-window';
import { oggChecksum } from './ogg-page';
import { fourCc } from './text';

/** A page of an Ogg file, from offset `start` up to `end`. */
export interface ParsedPage {
  readonly start: number;
  readonly end: number;
  readonly flags: number;
  readonly granule: number;
  readonly serial: number;
  readonly sequence: number;
  /** Whether data before this page is damaged or missing. */
  readonly followsGap: boolean;
  /** The lacing values, which divide the body into packets. */
  readonly lacing: Uint8Array<ArrayBuffer>;
  readonly body: Uint8Array<ArrayBuffer>;
}

const headerBytes = 27;
const maxPageBytes = headerBytes + 255 + 255 * 255;

/** Reads all pages with a valid checksum. */
export async function* readOggPages(
  file: Blob,
  watcher?: Pick<ReadingWatcher, 'onDamage' | 'onTruncated'>,
): AsyncGenerator<ParsedPage> {
  const window = new FileWindow(file);
  /**
   * The last sequence number of each stream, excluding headers: a recording of a broadcast has these first, and then
   * pages from the middle of the stream.
   */
  const sequences = new Map<number, number>();
  let end = 0;
  for (let at = 0; at + headerBytes <= file.size; ) {
    const bytes = window.peek(at, maxPageBytes) ?? (await window.read(at, maxPageBytes));
    const page = readPage(bytes, at);
    if (page) {
      const { serial, sequence, granule } = page;
      const followsGap = at > end || sequence > (sequences.get(serial) ?? sequence) + 1;
      if (followsGap) watcher?.onDamage();
      // Headers with cover art also have pages on which no packet ends, with a granule position of -1.
      if (granule === 0) sequences.delete(serial);
      else sequences.set(serial, sequence);
      end = page.end;
      yield { ...page, followsGap };
    }
    at = page ? page.end : at + nextPageAt(bytes);
  }
  // A short rest without a page signature is a tag or padding, not damage.
  const rest = file.size - end;
  if (rest > maxPageBytes || fourCc(await readBytes(file, end, end + 4), 0) === 'OggS')
    watcher?.onTruncated();
}

function readPage(bytes: Uint8Array, start: number): Omit<ParsedPage, 'followsGap'> | null {
  if (fourCc(bytes, 0) !== 'OggS' || bytes.length < headerBytes) return null;
  const bodyAt = headerBytes + bytes[26];
  const length = bytes.subarray(headerBytes, bodyAt).reduce((sum, value) => sum + value, bodyAt);
  if (length > bytes.length) return null;
  const page = bytes.slice(0, length);
  const view = viewOf(page);
  const declared = view.getUint32(22, true);
  view.setUint32(22, 0);
  if (oggChecksum(page) !== declared) return null;
  return {
    start,
    end: start + length,
    flags: page[5],
    granule: Number(view.getBigInt64(6, true)),
    serial: view.getUint32(14, true),
    sequence: view.getUint32(18, true),
    lacing: page.subarray(headerBytes, bodyAt),
    body: page.subarray(bodyAt),
  };
}

/** Returns the distance to the next possible page. */
function nextPageAt(bytes: Uint8Array): number {
  for (let at = bytes.indexOf(0x4f, 1); at >= 0; at = bytes.indexOf(0x4f, at + 1)) {
    if (fourCc(bytes, at) === 'OggS' || at > bytes.length - 4) return at;
  }
  return bytes.length;
}
