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

/** The files of an archive by name, as windows onto it: nothing but its directory is read. Compressed ones are left out. */
export async function readZip(archive: Blob): Promise<Map<string, Blob>> {
  const read = async (start: number, end: number) =>
    new Uint8Array(await archive.slice(start, end).arrayBuffer());
  const tail = Math.max(0, archive.size - endRecordBytes - longestComment);
  const end = findEndRecord(await read(tail, archive.size));
  const start = end.getUint32(16, true);
  const bytes = await read(start, start + end.getUint32(12, true));
  const view = viewOf(bytes);
  const files = new Map<string, Blob>();
  let left = end.getUint16(10, true);
  for (let at = 0; left > 0 && at + 46 <= bytes.length; left--) {
    if (view.getUint32(at, true) !== directoryHeader) break;
    const method = view.getUint16(at + 10, true);
    const size = view.getUint32(at + 20, true);
    const nameEnd = at + 46 + view.getUint16(at + 28, true);
    const local = view.getUint32(at + 42, true);
    // The local header may have another extra field than the directory.
    const header = viewOf(method === 0 ? await read(local + 26, local + 30) : new Uint8Array());
    if (header.byteLength === 4) {
      const data = local + 30 + header.getUint16(0, true) + header.getUint16(2, true);
      const file = archive.slice(data, data + size);
      if (file.size === size) files.set(utf8Text(bytes.subarray(at + 46, nameEnd)), file);
    }
    at = nameEnd + view.getUint16(at + 30, true) + view.getUint16(at + 32, true);
  }
  return files;
}

/** What stands last in an archive, but for a comment. */
function findEndRecord(tail: Uint8Array<ArrayBuffer>): DataView {
  const view = viewOf(tail);
  for (let at = tail.length - endRecordBytes; at >= 0; at--) {
    if (view.getUint32(at, true) === endRecord) return viewOf(tail.subarray(at));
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
