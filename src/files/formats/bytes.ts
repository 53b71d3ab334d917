import { latin1Bytes } from './text';

export function viewOf(bytes: Uint8Array): DataView {
  return new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
}

/** Reads a 64-bit size or position. Exact up to 2^53. */
export function getUint64(view: DataView, at: number, littleEndian = false): number {
  return Number(view.getBigUint64(at, littleEndian));
}

/** Reads a range of a file, which may end early. */
export async function readBytes(
  file: Blob,
  start: number,
  end = file.size,
): Promise<Uint8Array<ArrayBuffer>> {
  const from = Math.max(0, start);
  const part = file.slice(from, end);
  try {
    return new Uint8Array(await part.arrayBuffer());
  } catch (error) {
    const bytes = await readWithoutCopy(file, from, from + part.size).catch(() => null);
    if (!bytes) throw error;
    return bytes;
  }
}

/**
 * Reads a range of a file through a URL. Chromium copies slices of a file that is in memory, such as one that was saved
 * in a private window. It limits the size of all copies, and frees them only by garbage collection.
 */
async function readWithoutCopy(file: Blob, start: number, end: number): Promise<Uint8Array<ArrayBuffer>> {
  const url = URL.createObjectURL(file);
  try {
    const response = await fetch(url, { headers: { Range: `bytes=${start}-${end - 1}` } });
    if (response.status !== 206) throw new Error('The browser ignored the range.');
    return new Uint8Array(await response.arrayBuffer());
  } finally {
    URL.revokeObjectURL(url);
  }
}

/** The minimum bytes per read in browsers without BYOB readers, since each read has an overhead. */
const minReadBytes = 2 ** 22;

/**
 * Strong references to active readers. Chromium garbage-collects unreferenced readers, and their reads never resolve.
 */
const activeReaders = new Set<ReadableStreamBYOBReader>();

/**
 * Reads a range of a file in windows. Reuses one buffer if the browser supports BYOB readers, which is many times
 * faster than separate reads. Each window is only valid until the next one.
 */
export async function* readWindows(
  file: Blob,
  start: number,
  end: number,
  windowBytes: number,
): AsyncGenerator<Uint8Array<ArrayBuffer>> {
  const part = file.slice(start, end);
  const reader = await openByteReader(part);
  if (!reader) {
    const step = windowBytes * Math.ceil(minReadBytes / windowBytes);
    for (let at = start; at < start + part.size; at += step) {
      const bytes = await readBytes(file, at, Math.min(end, at + step));
      for (let from = 0; from < bytes.length; from += windowBytes)
        yield bytes.subarray(from, from + windowBytes);
    }
    return;
  }
  activeReaders.add(reader);
  try {
    let buffer = new ArrayBuffer(Math.min(windowBytes, part.size));
    for (let left = part.size; left > 0; left -= buffer.byteLength) {
      const count = Math.min(buffer.byteLength, left);
      for (let at = 0; at < count; ) {
        const { value } = await reader.read(new Uint8Array(buffer, at, count - at));
        if (!value?.length) throw new Error('The file ended early.');
        buffer = value.buffer;
        at += value.length;
      }
      yield new Uint8Array(buffer, 0, count);
    }
  } finally {
    activeReaders.delete(reader);
    await reader.cancel().catch(() => {});
  }
}

/** Null: the browser doesn't support BYOB readers, or had no space for a copy of the part. */
async function openByteReader(part: Blob): Promise<ReadableStreamBYOBReader | null> {
  try {
    await part.slice(0, 1).arrayBuffer();
    return part.stream().getReader({ mode: 'byob' });
  } catch {
    return null;
  }
}

export function joinBytes(parts: readonly Uint8Array[]): Uint8Array<ArrayBuffer> {
  const joined = new Uint8Array(parts.reduce((length, part) => length + part.length, 0));
  let at = 0;
  for (const part of parts) {
    joined.set(part, at);
    at += part.length;
  }
  return joined;
}

/** Builds binary data, such as a header or a chunk, field by field. */
export class ByteWriter {
  readonly #littleEndian: boolean;
  #bytes = new Uint8Array(256);
  #view = viewOf(this.#bytes);
  #length = 0;

  constructor(order: 'little-endian' | 'big-endian') {
    this.#littleEndian = order === 'little-endian';
  }

  get length(): number {
    return this.#length;
  }

  u8(value: number): this {
    const at = this.#grow(1);
    this.#view.setUint8(at, value);
    return this;
  }

  u16(value: number): this {
    const at = this.#grow(2);
    this.#view.setUint16(at, value, this.#littleEndian);
    return this;
  }

  u32(value: number): this {
    const at = this.#grow(4);
    this.#view.setUint32(at, value, this.#littleEndian);
    return this;
  }

  u64(value: number | bigint): this {
    const at = this.#grow(8);
    this.#view.setBigUint64(at, BigInt(value), this.#littleEndian);
    return this;
  }

  /** Writes Latin-1 text, such as a chunk id. */
  name(text: string): this {
    return this.bytes(latin1Bytes(text));
  }

  bytes(bytes: Uint8Array | readonly number[]): this {
    const at = this.#grow(bytes.length);
    this.#bytes.set(bytes, at);
    return this;
  }

  zeros(count: number): this {
    this.#grow(count);
    return this;
  }

  /** Returns all bytes. Don't write more afterwards. */
  finish(): Uint8Array<ArrayBuffer> {
    return this.#bytes.subarray(0, this.#length);
  }

  /** Returns the offset of the next bytes, and enlarges the buffer if needed, which replaces the view. */
  #grow(count: number): number {
    const at = this.#length;
    this.#length += count;
    if (this.#length > this.#bytes.length) {
      const larger = new Uint8Array(Math.max(this.#length, this.#bytes.length * 2));
      larger.set(this.#bytes);
      this.#bytes = larger;
      this.#view = viewOf(larger);
    }
    return at;
  }
}
