import type { ReadingWatcher } from '../decode/packet-run';
import { ByteWriter } from './bytes';
import { FileWindow } from './file-window';

/** The ids of all direct children of a file, a segment or a cluster. */
const elements = {
  header: 0x1a45dfa3,
  segment: 0x18538067,
  seekHead: 0x114d9b74,
  info: 0x1549a966,
  tracks: 0x1654ae6b,
  chapters: 0x1043a770,
  attachments: 0x1941a469,
  cues: 0x1c53bb6b,
  tags: 0x1254c367,
  cluster: 0x1f43b675,
  timestamp: 0xe7,
  position: 0xa7,
  previousSize: 0xab,
  silentTracks: 0x5854,
  simpleBlock: 0xa3,
  blockGroup: 0xa0,
  encryptedBlock: 0xaf,
  padding: 0xec,
  checksum: 0xbf,
};
const { segment, cluster, padding } = elements;
const knownElements = new Set(Object.values(elements));
/** The first byte of a cluster's id. */
const clusterFirstByte = 0x1f;

interface Element {
  readonly id: number;
  /** In bytes, with its header. Infinity: unknown, as in live streams. */
  readonly length: number;
  /** The distance to the next element. For a segment or a cluster, that is its first child. */
  readonly next: number;
}

/** An element begins with an id of up to 4 bytes, and a size of up to 8. */
const maxHeaderBytes = 12;

function readElement(bytes: Uint8Array, at: number): Element | null {
  const idBytes = Math.clz32(bytes[at]) - 23;
  const sizeAt = at + idBytes;
  const sizeBytes = Math.clz32(bytes[sizeAt]) - 23;
  if (!(idBytes <= 4 && sizeBytes <= 8 && sizeAt + sizeBytes <= bytes.length)) return null;
  let id = 0;
  for (let i = at; i < sizeAt; i++) id = id * 256 + bytes[i];
  if (!knownElements.has(id)) return null;
  let size = bytes[sizeAt] & (0xff >> sizeBytes);
  for (let i = 1; i < sizeBytes; i++) size = size * 256 + bytes[sizeAt + i];
  const header = idBytes + sizeBytes;
  const length = size >= 2 ** (7 * sizeBytes) - 1 ? Number.POSITIVE_INFINITY : header + size;
  return { id, length, next: id === segment || id === cluster ? header : length };
}

/**
 * Replaces the damaged parts of a Matroska or WebM file by padding (Void elements), so that demuxers find the elements
 * after them. Returns the same file if nothing is damaged.
 */
export async function padDamage(file: Blob, watcher: ReadingWatcher): Promise<Blob> {
  const window = new FileWindow(file);
  const parts: BlobPart[] = [];
  let copiedEnd = 0;
  const pad = (start: number, end: number) => {
    if (end - start < 2) return;
    const header = buildPadding(end - start);
    parts.push(file.slice(copiedEnd, start), header);
    copiedEnd = start + header.length;
  };
  let clusterEnd = 0;
  let at = 0;
  while (at < file.size) {
    const element = readElement(
      window.peek(at, maxHeaderBytes) ?? (await window.read(at, maxHeaderBytes)),
      0,
    );
    if (element) {
      if (element.id === cluster) clusterEnd = at + element.length;
      if (element.id === segment && at + element.length > file.size && element.length < Infinity)
        watcher.onTruncated();
      at += element.next;
      continue;
    }
    // Packet times are relative to their cluster, so packets after the damage must not be assigned to a wrong one.
    const following = clusterEnd > at ? readElement(await window.read(clusterEnd, maxHeaderBytes), 0) : null;
    const isClusterIntact = following !== null || clusterEnd === file.size;
    const next = await findNextElement(file, window, at + 1, isClusterIntact);
    if (next === null) break;
    watcher.onDamage();
    // The damage may begin in a cluster and reach beyond its end.
    const boundary = Math.min(next, Math.max(at, clusterEnd));
    pad(at, boundary);
    pad(boundary, next);
    at = next;
  }
  if (at !== file.size) watcher.onTruncated();
  return parts.length > 0 ? new Blob([...parts, file.slice(copiedEnd)]) : file;
}

function buildPadding(length: number): Uint8Array<ArrayBuffer> {
  const header = new ByteWriter('big-endian').u8(padding);
  if (length < 9) return header.u8(0x80 | (length - 2)).finish();
  return header.u64(2n ** 56n + BigInt(length - 9)).finish();
}

const searchedBytes = 2 ** 20;
const lookaheadBytes = 2 ** 22;

/** Returns the offset of the next valid element. Null: none. */
async function findNextElement(
  { size }: Blob,
  window: FileWindow,
  start: number,
  isWithinCluster: boolean,
): Promise<number | null> {
  for (let at = start; at < size; at += searchedBytes) {
    const bytes = await window.read(at, searchedBytes + lookaheadBytes);
    const isEnd = at + bytes.length === size;
    for (let i = 0; i < Math.min(searchedBytes, bytes.length); i++)
      if ((isWithinCluster || bytes[i] === clusterFirstByte) && isElementSequence(bytes, i, isEnd))
        return at + i;
  }
  return null;
}

/** The number of consecutive valid elements that prove the position of one. */
const requiredElements = 8;

function isElementSequence(bytes: Uint8Array, start: number, isEnd: boolean): boolean {
  let at = start;
  for (let i = 0; i < requiredElements; i++) {
    if (i > 1 && isEnd && at === bytes.length) return true;
    const element = readElement(bytes, at);
    if (!element) return false;
    at += element.next;
  }
  return true;
}
