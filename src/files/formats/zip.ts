import { createYielder } from '../../core/yielder';
import { ByteWriter, getUint64, readBytes, readWindows, viewOf } from './bytes';
import { utf8Bytes, utf8Text } from './text';

export interface ZipEntry {
  /** May contain "/" for folders. */
  readonly name: string;
  readonly data: Blob;
}

const localHeader = 0x04034b50;
const directoryHeader = 0x02014b50;
const endRecord = 0x06054b50;
const zip64EndRecord = 0x06064b50;
const zip64Locator = 0x07064b50;
const localHeaderBytes = 30;
const endRecordBytes = 22;
const locatorBytes = 20;
const zip64EndBytes = 56;
const maxCommentBytes = 65535;
const utf8Names = 0x800;

/** Declares a Unix system, since some programs only then decode names as UTF-8. Then entries need file permissions. */
const madeOnUnix = (3 << 8) | 20;
const unixFileMode = 0o100644 * 0x10000;

/** Placeholders for numbers that are too large for their field. The real number is in a ZIP64 field. */
const tooLarge16 = 0xffff;
const tooLarge32 = 0xffffffff;
const zip64FieldId = 1;

/** Builds an archive without compression, since audio hardly gets smaller. Reports progress from 0 to 1. */
export async function writeZip(
  entries: readonly ZipEntry[],
  { onProgress, signal }: { onProgress?(fraction: number): void; signal?: AbortSignal } = {},
): Promise<Blob> {
  const total = entries.reduce((bytes, { data }) => bytes + data.size, 0);
  let read = 0;
  const count = (bytes: number) => {
    signal?.throwIfAborted();
    onProgress?.((read += bytes) / total);
  };
  const parts: BlobPart[] = [];
  const directory = new ByteWriter('little-endian');
  const [time, day] = packedTime(new Date());
  let offset = 0;
  for (const { name, data } of entries) {
    const nameBytes = utf8Bytes(name);
    const checksum = await crc32(data, count);
    // Version, flags, method, time and date. The compressed and uncompressed sizes are equal.
    const describe = (extra: Uint8Array) =>
      new ByteWriter('little-endian')
        .u16(extra.length > 0 ? 45 : 20)
        .u16(utf8Names)
        .u16(0)
        .u16(time)
        .u16(day)
        .u32(checksum)
        .u32(Math.min(data.size, tooLarge32))
        .u32(Math.min(data.size, tooLarge32))
        .u16(nameBytes.length)
        .u16(extra.length)
        .finish();
    const localExtra = buildZip64Field(data.size, data.size);
    const local = new ByteWriter('little-endian').u32(localHeader).bytes(describe(localExtra));
    const header = local.bytes(nameBytes).bytes(localExtra).finish();
    const directoryExtra = buildZip64Field(data.size, data.size, offset);
    directory.u32(directoryHeader).u16(madeOnUnix).bytes(describe(directoryExtra)).zeros(6).u32(unixFileMode);
    directory.u32(Math.min(offset, tooLarge32)).bytes(nameBytes).bytes(directoryExtra);
    parts.push(header, data);
    offset += header.length + data.size;
  }
  const end = buildEndRecord(entries.length, directory.length, offset);
  return new Blob([...parts, directory.finish(), end], { type: 'application/zip' });
}

/** Encodes local time in steps of two seconds, and the date. Archives have no time zone. */
function packedTime(date: Date): [time: number, day: number] {
  const time = (date.getHours() << 11) | (date.getMinutes() << 5) | (date.getSeconds() >> 1);
  const day = ((date.getFullYear() - 1980) << 9) | ((date.getMonth() + 1) << 5) | date.getDate();
  return [time, day];
}

/** Builds the ZIP64 extra field with all numbers that exceed 32 bits. Empty: none. */
function buildZip64Field(...numbers: readonly number[]): Uint8Array {
  const large = numbers.filter((number) => number >= tooLarge32);
  const field = new ByteWriter('little-endian');
  if (large.length > 0) field.u16(zip64FieldId).u16(8 * large.length);
  for (const number of large) field.u64(number);
  return field.finish();
}

/** Builds the end of central directory record, with the number of entries and the location of the directory. */
function buildEndRecord(count: number, length: number, offset: number): Uint8Array<ArrayBuffer> {
  const end = new ByteWriter('little-endian');
  if (count >= tooLarge16 || length >= tooLarge32 || offset >= tooLarge32) {
    const at = offset + length;
    end.u32(zip64EndRecord).u64(zip64EndBytes - 12);
    end.u16(45).u16(45).zeros(8).u64(count).u64(count).u64(length).u64(offset);
    end.u32(zip64Locator).u32(0).u64(at).u32(1);
  }
  const shownCount = Math.min(count, tooLarge16);
  end.u32(endRecord).u32(0).u16(shownCount).u16(shownCount);
  return end.u32(Math.min(length, tooLarge32)).u32(Math.min(offset, tooLarge32)).u16(0).finish();
}

/** An entry of an archive's central directory. */
export interface ArchivedFile {
  readonly name: string;
  /** Whether it is compressed, as in archives of other programs. */
  readonly isCompressed: boolean;
  readonly checksum: number;
  /** The offset of its local header, and its size in bytes without that. */
  readonly at: number;
  readonly size: number;
}

/** Returns the files of an archive by name, without compressed ones. */
export async function readZip(archive: Blob): Promise<Map<string, Blob>> {
  const files = (await listZip(archive)).filter(({ isCompressed }) => !isCompressed);
  return new Map(
    await Promise.all(files.map(async (file) => [file.name, await extractFile(archive, file)] as const)),
  );
}

/**
 * Lists the files of an archive that are not truncated. Reads only the central directory, since some archives contain
 * 100,000 files.
 */
export async function listZip(archive: Blob): Promise<ArchivedFile[]> {
  const read = (start: number, end: number) => readBytes(archive, start, end);
  const { count, length, offset } = await findDirectory(archive, read);
  const bytes = await read(offset, offset + length);
  const view = viewOf(bytes);
  const files: ArchivedFile[] = [];
  let left = count;
  for (let at = 0; left > 0 && at + 46 <= bytes.length; left--) {
    if (view.getUint32(at, true) !== directoryHeader) break;
    const isCompressed = view.getUint16(at + 10, true) !== 0;
    const checksum = view.getUint32(at + 16, true);
    const nameEnd = at + 46 + view.getUint16(at + 28, true);
    const extraEnd = nameEnd + view.getUint16(at + 30, true);
    const name = utf8Text(bytes.subarray(at + 46, nameEnd));
    const numbers = [24, 20, 42].map((field) => view.getUint32(at + field, true));
    const [, size, local] = readZip64Field(numbers, bytes.subarray(nameEnd, extraEnd));
    if (local + localHeaderBytes + size <= archive.size)
      files.push({ name, isCompressed, checksum, at: local, size });
    at = extraEnd + view.getUint16(at + 32, true);
  }
  return files;
}

/** Returns an uncompressed file as a slice of the archive. */
export async function extractFile(archive: Blob, { at, size }: ArchivedFile): Promise<Blob> {
  // The extra field of the local header may differ in length from that of the directory.
  const lengths = viewOf(await readBytes(archive, at + 26, at + localHeaderBytes));
  const start = at + localHeaderBytes + lengths.getUint16(0, true) + lengths.getUint16(2, true);
  return archive.slice(start, start + size);
}

/** Verifies the checksum of an extracted file. Reads all of it. */
export async function matchesChecksum(extracted: Blob, { checksum }: ArchivedFile): Promise<boolean> {
  return (await crc32(extracted, () => {})) === checksum;
}

/** Replaces placeholders in an entry's numbers by the values of its ZIP64 field. */
function readZip64Field(numbers: readonly number[], extra: Uint8Array): number[] {
  const view = viewOf(extra);
  let at = 0;
  while (at + 4 <= extra.length && view.getUint16(at, true) !== zip64FieldId)
    at += 4 + view.getUint16(at + 2, true);
  at += 4;
  return numbers.map((number) => {
    if (number !== tooLarge32 || at + 8 > extra.length) return number;
    at += 8;
    return getUint64(view, at - 8, true);
  });
}

interface DirectoryLocation {
  readonly count: number;
  readonly length: number;
  readonly offset: number;
}

async function findDirectory(
  { size }: Blob,
  read: (start: number, end: number) => Promise<Uint8Array<ArrayBuffer>>,
): Promise<DirectoryLocation> {
  const tailAt = Math.max(0, size - endRecordBytes - maxCommentBytes);
  const tail = await read(tailAt, size);
  const endAt = findEndRecord(tail);
  const end = viewOf(tail.subarray(endAt));
  const directory = {
    count: end.getUint16(10, true),
    length: end.getUint32(12, true),
    offset: end.getUint32(16, true),
  };
  const isZip64 =
    directory.count === tooLarge16 || directory.length === tooLarge32 || directory.offset === tooLarge32;
  const locatorAt = tailAt + endAt - locatorBytes;
  if (!isZip64 || locatorAt < 0) return directory;
  const locator = viewOf(await read(locatorAt, locatorAt + locatorBytes));
  if (locator.getUint32(0, true) !== zip64Locator) return directory;
  const zip64At = getUint64(locator, 8, true);
  const zip64End = viewOf(await read(zip64At, zip64At + zip64EndBytes));
  if (zip64End.byteLength < zip64EndBytes || zip64End.getUint32(0, true) !== zip64EndRecord) return directory;
  const [count, length, offset] = [32, 40, 48].map((field) => getUint64(zip64End, field, true));
  return { count, length, offset };
}

/** Finds the end of central directory record, which is at the end of the archive except for a comment. */
function findEndRecord(tail: Uint8Array<ArrayBuffer>): number {
  const view = viewOf(tail);
  for (let at = tail.length - endRecordBytes; at >= 0; at--) {
    if (view.getUint32(at, true) === endRecord) return at;
  }
  throw new Error('Not a ZIP file');
}

/** The CRC-32 table, for the lowest bit first. */
const crcTable = Uint32Array.from({ length: 256 }, (_, byte) => {
  let value = byte;
  for (let bit = 0; bit < 8; bit++) value = (value >>> 1) ^ (value & 1 ? 0xedb88320 : 0);
  return value;
});

const windowBytes = 2 ** 20;

async function crc32(file: Blob, onRead: (bytes: number) => void): Promise<number> {
  const pause = createYielder();
  let sum = -1;
  for await (const bytes of readWindows(file, 0, file.size, windowBytes)) {
    for (const byte of bytes) sum = (sum >>> 8) ^ crcTable[(sum ^ byte) & 255];
    onRead(bytes.length);
    await pause();
  }
  return ~sum >>> 0;
}
