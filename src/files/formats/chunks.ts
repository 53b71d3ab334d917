import { ByteWriter, getUint64, readBytes, viewOf } from './bytes';
import { fourCc } from './text';

/** The signatures of WAV files. The last two may exceed 4 GiB. */
export const riffSignatures: readonly string[] = ['RIFF', 'RF64', 'BW64'];

export const chunkName = /^[\x20-\x7e]{4}$/;

/** A chunk of a WAV or AIFF file. */
export interface Chunk {
  readonly id: string;
  /** The offset of its body in the file. */
  readonly start: number;
  /** The size of the body in bytes, as far as it exists. */
  readonly size: number;
  /** The size of the body that the header declares. Infinity: unknown. */
  readonly declaredSize: number;
  readonly body: Uint8Array;
}

/** Parses the chunks from `start` on, lazily. */
export function* readChunks(bytes: Uint8Array, littleEndian: boolean, start = 12): Generator<Chunk> {
  const view = viewOf(bytes);
  const end = bytes.length;
  let largeDataSize = 0;
  for (let at = start; at + 8 <= end; ) {
    const id = fourCc(bytes, at);
    // Preallocated space that a crash or an incomplete download has left.
    if (id === '\0\0\0\0') return;
    let declaredSize = view.getUint32(at + 4, littleEndian);
    if (id === 'ds64' && at + 24 <= end) largeDataSize = getUint64(view, at + 16, littleEndian);
    // Streams have no sizes, and recorders that lose power leave 0. Then the rest of the file is audio.
    const isUnknown =
      declaredSize === 0xffffffff || (declaredSize === 0 && !isChunkAt(bytes, at + 8, littleEndian));
    if ((id === 'data' || id === 'SSND') && isUnknown) {
      declaredSize = largeDataSize || Number.POSITIVE_INFINITY;
    }
    const start = at + 8;
    const size = Math.min(declaredSize, end - start);
    yield { id, start, size, declaredSize, body: bytes.subarray(start, start + size) };
    at = start + size + (size % 2);
  }
}

/** Whether an offset is the start of a valid chunk, or the end of the file. */
function isChunkAt(bytes: Uint8Array, at: number, littleEndian: boolean): boolean {
  if (at + 8 > bytes.length) return at >= bytes.length;
  const size = viewOf(bytes).getUint32(at + 4, littleEndian);
  return chunkName.test(fourCc(bytes, at)) && at + 8 + size <= bytes.length;
}

/** Programs that write a stream of unknown length declare a size in this range. */
const [minStreamSize, maxStreamSize] = [0x7fffe000, 0x7fffffff];

/** Whether a chunk is valid and complete, so that it can be copied. */
export function isComplete({ id, declaredSize, body }: Chunk): boolean {
  return chunkName.test(id) && body.length === declaredSize;
}

/** Whether the end of a chunk is missing. False for streams. */
export function isTruncated({ declaredSize, size }: Chunk): boolean {
  const isStream = declaredSize >= minStreamSize && declaredSize <= maxStreamSize;
  return size < declaredSize && !isStream && declaredSize !== Number.POSITIVE_INFINITY;
}

/** Bytes to read at a time. The larger window is for long chunks, such as pictures. */
const windowBytes = 2 ** 16;
const largeWindowBytes = 2 ** 24;

/** A limit for damaged files. */
const maxChunks = 2 ** 16;

/** Reads the chunks of a file of any length. The body of the data chunk only contains the first samples. */
export async function readFileChunks(file: Blob, littleEndian: boolean): Promise<Chunk[]> {
  const chunks: Chunk[] = [];
  let window = windowBytes;
  for (let at = 0, next = 0; at + 8 <= file.size; at = next) {
    const bytes = await readBytes(file, at, at + window);
    for (const chunk of readChunks(bytes, littleEndian, at === 0 ? 12 : 0)) {
      const start = at + chunk.start;
      const size = Math.min(chunk.declaredSize, file.size - start);
      const needed = chunk.id === 'data' || chunk.id === 'SSND' ? Math.min(8, size) : size;
      const isPartial = chunk.size < needed;
      const hasUnknownSize = chunk.declaredSize === Number.POSITIVE_INFINITY;
      // The next window starts with the truncated chunk. If the size is unknown, the larger window has to determine it.
      const needsNextWindow =
        window < largeWindowBytes ? isPartial || hasUnknownSize : isPartial && next > at;
      if (needsNextWindow) break;
      if (chunks.push({ ...chunk, start, size }) === maxChunks) return chunks;
      next = start + size + (size % 2);
    }
    if (next === at && window === largeWindowBytes) break;
    window = next === at ? largeWindowBytes : windowBytes;
  }
  return chunks;
}

/** Builds a chunk. Odd sizes are padded by a zero that the size doesn't include. */
export function buildChunk(
  id: string,
  body: Uint8Array,
  order: 'little-endian' | 'big-endian' = 'little-endian',
): Uint8Array<ArrayBuffer> {
  const pad = body.length % 2;
  return new ByteWriter(order).name(id).u32(body.length).bytes(body).zeros(pad).finish();
}
