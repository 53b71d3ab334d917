import { packFloats } from '../formats/pcm-packer';

/** What can be written into a file: text, bytes, or samples of every channel, which come to lie frame by frame. */
export type OriginPart = string | Uint8Array<ArrayBuffer> | readonly Float32Array<ArrayBuffer>[];

/** What moves to another thread with a part. */
export function arraysOf(part: OriginPart): readonly ArrayBufferView<ArrayBuffer>[] {
  if (typeof part === 'string') return [];
  return part instanceof Uint8Array ? [part] : part;
}

/** Used again for each part. The collector comes late, and hours of sound go through here. */
let interleaved = new Uint8Array();

/** A part as it lies in the file. It is to be written before the next one is laid out. */
export function layOut(part: OriginPart): string | Uint8Array<ArrayBuffer> {
  if (typeof part === 'string' || part instanceof Uint8Array) return part;
  const [first] = part;
  if (part.length === 1) return new Uint8Array(first.buffer, first.byteOffset, first.byteLength);
  const bytes = part.length * first.byteLength;
  if (interleaved.length < bytes) interleaved = new Uint8Array(bytes);
  return packFloats(part, first.length, true, interleaved.subarray(0, bytes));
}
