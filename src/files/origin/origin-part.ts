import { packFloats } from '../formats/pcm-packer';

/** Data to append to a file: text, bytes, or the samples of each channel, which are interleaved. */
export type OriginPart = string | Uint8Array<ArrayBuffer> | readonly Float32Array<ArrayBuffer>[];

/** The arrays to transfer to another thread. */
export function arraysToTransfer(part: OriginPart): readonly ArrayBufferView<ArrayBuffer>[] {
  if (typeof part === 'string') return [];
  return part instanceof Uint8Array ? [part] : part;
}

/** A reused buffer: hours of audio would otherwise outpace the garbage collector. */
let interleaved = new Uint8Array();

/** Converts a part to its form in the file. The result is valid until the next call. */
export function toFileData(part: OriginPart): string | Uint8Array<ArrayBuffer> {
  if (typeof part === 'string' || part instanceof Uint8Array) return part;
  const [first] = part;
  if (part.length === 1) return new Uint8Array(first.buffer, first.byteOffset, first.byteLength);
  const bytes = part.length * first.byteLength;
  if (interleaved.length < bytes) interleaved = new Uint8Array(bytes);
  return packFloats(part, first.length, true, interleaved.subarray(0, bytes));
}
