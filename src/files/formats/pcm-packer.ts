import type { Quantizer } from './quantizer';

/** How samples lie in a PCM file. */
export interface PcmFormat {
  readonly bitDepth: number;
  readonly float: boolean;
  readonly littleEndian: boolean;
  /** 8-bit samples are stored from 0 to 255, with silence at 128. */
  readonly unsigned8?: boolean;
}

/** The first `frames` of all channels as the bytes of a PCM file. Floats need no quantizer. */
export function packPcm(
  channels: readonly Float32Array[],
  frames: number,
  format: PcmFormat,
  quantizer: Quantizer | null,
): Uint8Array<ArrayBuffer> {
  const bytes = new Uint8Array((frames * channels.length * format.bitDepth) / 8);
  if (quantizer && !format.float) packIntegers(channels, frames, format, quantizer, bytes);
  else packFloats(channels, frames, format.littleEndian, bytes);
  return bytes;
}

function packFloats(
  channels: readonly Float32Array[],
  frames: number,
  littleEndian: boolean,
  bytes: Uint8Array<ArrayBuffer>,
): void {
  const view = new DataView(bytes.buffer);
  const stride = channels.length * 4;
  channels.forEach((samples, channel) => {
    for (let i = 0, at = channel * 4; i < frames; i++, at += stride) {
      view.setFloat32(at, samples[i], littleEndian);
    }
  });
}

function packIntegers(
  channels: readonly Float32Array[],
  frames: number,
  { bitDepth, littleEndian, unsigned8 }: PcmFormat,
  quantizer: Quantizer,
  bytes: Uint8Array<ArrayBuffer>,
): void {
  const values = new Int32Array(frames * channels.length);
  channels.forEach((samples, channel) => {
    quantizer.convert(channel, samples, frames, values, channel, channels.length);
  });
  const view = new DataView(bytes.buffer);
  const count = values.length;
  switch (bitDepth) {
    case 8: {
      const silence = unsigned8 ? 128 : 0;
      for (let i = 0; i < count; i++) bytes[i] = values[i] + silence;
      break;
    }
    case 16:
      for (let i = 0; i < count; i++) view.setInt16(i * 2, values[i], littleEndian);
      break;
    case 24: {
      const [low, high] = littleEndian ? [0, 2] : [2, 0];
      for (let i = 0, at = 0; i < count; i++, at += 3) {
        bytes[at + low] = values[i];
        bytes[at + 1] = values[i] >> 8;
        bytes[at + high] = values[i] >> 16;
      }
      break;
    }
    case 32:
      for (let i = 0; i < count; i++) view.setInt32(i * 4, values[i], littleEndian);
      break;
  }
}
