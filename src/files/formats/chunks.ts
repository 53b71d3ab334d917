import { ByteWriter, getUint64, viewOf } from './bytes';
import { fourCc } from './text';

/** A named stretch of a WAV or AIFF file. */
export interface Chunk {
  readonly id: string;
  /** Where its body starts. */
  readonly start: number;
  /** Bytes of the body that are there. */
  readonly size: number;
  /** Bytes of the body that the file announces. */
  readonly announced: number;
}

/** The chunks from `start` up to `end`, in file order. */
export function* readChunks(
  bytes: Uint8Array,
  littleEndian: boolean,
  start = 12,
  end = bytes.length,
): Generator<Chunk> {
  const view = viewOf(bytes);
  let largeDataSize = 0;
  for (let at = start; at + 8 <= end; ) {
    const id = fourCc(bytes, at);
    // Zeros are what a crash or a download left of the space set aside for the file.
    if (id === '\0\0\0\0') return;
    let announced = view.getUint32(at + 4, littleEndian);
    if (id === 'ds64' && at + 24 <= end) largeDataSize = getUint64(view, at + 16, littleEndian);
    if (id === 'data' && announced === 0xffffffff && largeDataSize) announced = largeDataSize;
    const size = Math.min(announced, end - at - 8);
    yield { id, start: at + 8, size, announced };
    at += 8 + size + (size % 2);
  }
}

export function chunkBody(bytes: Uint8Array, { start, size }: Chunk): Uint8Array {
  return bytes.subarray(start, start + size);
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
