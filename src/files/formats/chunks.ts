import { ByteWriter, getUint64, readBytes, viewOf } from './bytes';
import { fourCc } from './text';

/** How WAV files begin: the second kind may be longer than 4 GiB, and the third as well, as cinema mixes come. */
export const riffForms: readonly string[] = ['RIFF', 'RF64', 'BW64'];

export const chunkName = /^[\x20-\x7e]{4}$/;

/** A named stretch of a WAV or AIFF file. */
export interface Chunk {
  readonly id: string;
  /** Where its body starts. */
  readonly start: number;
  /** Bytes of the body that are there. */
  readonly size: number;
  /** Bytes of the body that the file announces; infinite when it does not know. */
  readonly declaredSize: number;
  readonly body: Uint8Array;
}

/** The chunks from `start` on, in file order. */
export function* readChunks(bytes: Uint8Array, littleEndian: boolean, start = 12): Generator<Chunk> {
  const view = viewOf(bytes);
  const end = bytes.length;
  let largeDataSize = 0;
  for (let at = start; at + 8 <= end; ) {
    const id = fourCc(bytes, at);
    // Zeros are what a crash or a download left of the space set aside for the file.
    if (id === '\0\0\0\0') return;
    let declaredSize = view.getUint32(at + 4, littleEndian);
    if (id === 'ds64' && at + 24 <= end) largeDataSize = getUint64(view, at + 16, littleEndian);
    // Streams have no sizes, and a recorder that lost its power has written none: all that follows is sound.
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

/** Whether a chunk of a plausible name and size begins at that byte, or nothing more comes. */
function isChunkAt(bytes: Uint8Array, at: number, littleEndian: boolean): boolean {
  if (at + 8 > bytes.length) return at >= bytes.length;
  const size = viewOf(bytes).getUint32(at + 4, littleEndian);
  return chunkName.test(fourCc(bytes, at)) && at + 8 + size <= bytes.length;
}

/** Between these lie the sizes that programs write when they do not know how much will follow, some in whole frames. */
const [minStreamSize, maxStreamSize] = [0x7fffe000, 0x7fffffff];

/** Whether a chunk is what it says, with a name and all of its body, so that it can be written as it stands. */
export function isComplete({ id, declaredSize, body }: Chunk): boolean {
  return chunkName.test(id) && body.length === declaredSize;
}

/** Whether the end of a chunk is missing. */
export function isTruncated({ declaredSize, size }: Chunk): boolean {
  const isStream = declaredSize >= minStreamSize && declaredSize <= maxStreamSize;
  return size < declaredSize && !isStream && declaredSize !== Number.POSITIVE_INFINITY;
}

/** Read at a time: what describes the sound is rarely longer, but pictures and other programs' chunks are. */
const windowBytes = 2 ** 16;
const largeWindowBytes = 2 ** 24;

/** More than any file has. */
const maxChunks = 2 ** 16;

/** The same for a file that memory may have no room for. Of its samples, only the first are in the chunk's body. */
export async function readFileChunks(file: Blob, littleEndian: boolean): Promise<Chunk[]> {
  const chunks: Chunk[] = [];
  let window = windowBytes;
  for (let at = 0, next = 0; at + 8 <= file.size; at = next) {
    const bytes = await readBytes(file, at, at + window);
    for (const chunk of readChunks(bytes, littleEndian, at === 0 ? 12 : 0)) {
      const start = at + chunk.start;
      const size = Math.min(chunk.declaredSize, file.size - start);
      const needed = chunk.id === 'data' || chunk.id === 'SSND' ? Math.min(8, size) : size;
      const isCut = chunk.size < needed;
      const isEndless = chunk.declaredSize === Number.POSITIVE_INFINITY;
      // The next window begins with what this one has cut off. Without a size, only what follows can tell it.
      const isForNext = window < largeWindowBytes ? isCut || isEndless : isCut && next > at;
      if (isForNext) break;
      if (chunks.push({ ...chunk, start, size }) === maxChunks) return chunks;
      next = start + size + (size % 2);
    }
    if (next === at && window === largeWindowBytes) break;
    window = next === at ? largeWindowBytes : windowBytes;
  }
  return chunks;
}

/** A whole chunk. One of odd size is followed by a zero that its size does not count. */
export function buildChunk(
  id: string,
  body: Uint8Array,
  order: 'little-endian' | 'big-endian' = 'little-endian',
): Uint8Array<ArrayBuffer> {
  const pad = body.length % 2;
  return new ByteWriter(order).name(id).u32(body.length).bytes(body).zeros(pad).finish();
}
