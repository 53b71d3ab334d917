import { ByteWriter, viewOf } from './bytes';
import { utf8Bytes, utf8Text } from './text';

export interface ZipEntry {
  /** May hold "/" for folders. */
  readonly name: string;
  readonly data: Blob;
}

const localHeader = 0x04034b50;
const directoryHeader = 0x02014b50;
const endRecord = 0x06054b50;
const endRecordBytes = 22;
const longestComment = 65535;
const utf8Names = 0x800;

/** An archive of files as they are, without compression: audio hardly gets smaller. */
export async function writeZip(entries: readonly ZipEntry[]): Promise<Blob> {
  const parts: BlobPart[] = [];
  const directory = new ByteWriter('little-endian');
  const names = entries.map(({ name }) => utf8Bytes(name));
  checkSize(entries, names);
  let offset = 0;
  for (const [i, { data }] of entries.entries()) {
    // Version, flags, method, time and date; then the sizes, which are the same without compression.
    const shared = new ByteWriter('little-endian')
      .u16(20)
      .u16(utf8Names)
      .zeros(6)
      .u32(await crc32(data))
      .u32(data.size)
      .u32(data.size)
      .u16(names[i].length)
      .u16(0)
      .finish();
    const local = new ByteWriter('little-endian').u32(localHeader).bytes(shared).bytes(names[i]).finish();
    directory.u32(directoryHeader).u16(20).bytes(shared).zeros(10).u32(offset).bytes(names[i]);
    parts.push(local, data);
    offset += local.length + data.size;
  }
  const end = new ByteWriter('little-endian')
    .u32(endRecord)
    .u32(0)
    .u16(entries.length)
    .u16(entries.length)
    .u32(directory.length)
    .u32(offset)
    .u16(0);
  return new Blob([...parts, directory.finish(), end.finish()], { type: 'application/zip' });
}

function checkSize(entries: readonly ZipEntry[], names: readonly Uint8Array[]): void {
  const headerBytes = 30 + 46;
  const bytes = entries.reduce((sum, { data }, i) => sum + data.size + headerBytes + 2 * names[i].length, 0);
  if (entries.length > 65535) throw new Error('ZIP archives hold at most 65535 files.');
  if (bytes + endRecordBytes > 0xffffffff) throw new Error('ZIP archives are limited to 4 GB.');
}

/** The files of an archive by name, as windows onto its bytes. Compressed ones are left out. */
export function readZip(bytes: Uint8Array<ArrayBuffer>): Map<string, Uint8Array<ArrayBuffer>> {
  const files = new Map<string, Uint8Array<ArrayBuffer>>();
  const view = viewOf(bytes);
  const end = findEndRecord(view);
  let left = view.getUint16(end + 10, true);
  for (let at = view.getUint32(end + 16, true); left > 0 && at + 46 <= bytes.length; left--) {
    if (view.getUint32(at, true) !== directoryHeader) break;
    const method = view.getUint16(at + 10, true);
    const size = view.getUint32(at + 20, true);
    const nameEnd = at + 46 + view.getUint16(at + 28, true);
    const local = view.getUint32(at + 42, true);
    if (method === 0 && local + 30 <= bytes.length) {
      // The local header may have another extra field than the directory.
      const start = local + 30 + view.getUint16(local + 26, true) + view.getUint16(local + 28, true);
      const data = bytes.subarray(start, start + size);
      if (data.length === size) files.set(utf8Text(bytes.subarray(at + 46, nameEnd)), data);
    }
    at = nameEnd + view.getUint16(at + 30, true) + view.getUint16(at + 32, true);
  }
  return files;
}

function findEndRecord(view: DataView): number {
  const last = view.byteLength - endRecordBytes;
  for (let at = last; at >= Math.max(0, last - longestComment); at--) {
    if (view.getUint32(at, true) === endRecord) return at;
  }
  throw new Error('Not a ZIP file');
}

/** What the checksum makes of each byte; lowest bit first. */
const remainders = Uint32Array.from({ length: 256 }, (_, byte) => {
  let value = byte;
  for (let bit = 0; bit < 8; bit++) value = (value >>> 1) ^ (value & 1 ? 0xedb88320 : 0);
  return value;
});

const stepBytes = 2 ** 20;

async function crc32(file: Blob): Promise<number> {
  let sum = -1;
  for (let start = 0; start < file.size; start += stepBytes) {
    const bytes = new Uint8Array(await file.slice(start, start + stepBytes).arrayBuffer());
    for (const byte of bytes) sum = (sum >>> 8) ^ remainders[(sum ^ byte) & 255];
  }
  return ~sum >>> 0;
}
