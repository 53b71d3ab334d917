import { viewOf } from './bytes';

/** The sample format of a PCM file. */
export interface PcmFormat {
  readonly bitDepth: number;
  readonly float: boolean;
  readonly littleEndian: boolean;
  /** Whether 8-bit samples are unsigned, with silence at 128. */
  readonly unsigned8?: boolean;
}

/** Interleaves the first `frames` of all channels as 32-bit floats. */
export function packFloats(
  channels: readonly Float32Array[],
  frames: number,
  littleEndian: boolean,
  bytes = new Uint8Array(frames * channels.length * 4),
): Uint8Array<ArrayBuffer> {
  const stride = channels.length * 4;
  const view = viewOf(bytes);
  channels.forEach((samples, channel) => {
    for (let i = 0, at = channel * 4; i < frames; i++, at += stride) {
      view.setFloat32(at, samples[i], littleEndian);
    }
  });
  return bytes;
}

/** Converts interleaved integers to bytes. */
export function packIntegers(
  integers: Int32Array,
  { bitDepth, littleEndian, unsigned8 }: PcmFormat,
  bytes = new Uint8Array((integers.length * bitDepth) / 8),
): Uint8Array<ArrayBuffer> {
  const count = integers.length;
  const view = viewOf(bytes);
  switch (bitDepth) {
    case 8: {
      const silence = unsigned8 ? 128 : 0;
      for (let i = 0; i < count; i++) bytes[i] = integers[i] + silence;
      break;
    }
    case 16:
      for (let i = 0; i < count; i++) view.setInt16(i * 2, integers[i], littleEndian);
      break;
    case 24: {
      const [low, high] = littleEndian ? [0, 2] : [2, 0];
      for (let i = 0, at = 0; i < count; i++, at += 3) {
        bytes[at + low] = integers[i];
        bytes[at + 1] = integers[i] >> 8;
        bytes[at + high] = integers[i] >> 16;
      }
      break;
    }
    case 32:
      for (let i = 0; i < count; i++) view.setInt32(i * 4, integers[i], littleEndian);
      break;
  }
  return bytes;
}
