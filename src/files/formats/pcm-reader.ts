import { viewOf } from './bytes';
import type { DecodedAudio } from './decoded-audio';
import { aLawSamples, muLawSamples } from './g711';

/** Unsigned, signed and float samples with their bits, and the telephone codecs (G.711). */
export type SampleEncoding =
  'u8' | 'u16' | 'u24' | 'u32' | 's8' | 's16' | 's24' | 's32' | 'f32' | 'f64' | 'ulaw' | 'alaw';

/** The location and format of interleaved samples in a file. */
export interface PcmLayout {
  readonly encoding: SampleEncoding;
  readonly littleEndian: boolean;
  readonly channels: number;
  readonly offset: number;
  readonly frames: number;
}

/** A limit for damaged headers, which may declare thousands of channels. */
export const maxChannels = 256;

/** The properties of a file, and the location of its samples. */
export interface PcmFile extends Omit<DecodedAudio, 'channels'> {
  readonly pcm: PcmLayout;
}

export function bytesPerSample(encoding: SampleEncoding): number {
  return encoding.endsWith('law') ? 1 : Number(encoding.slice(1)) / 8;
}

/** Returns the number of whole frames in `byteLength` bytes. */
export function frameCount(byteLength: number, encoding: SampleEncoding, channels: number): number {
  return Math.max(0, Math.floor(byteLength / (bytesPerSample(encoding) * channels)));
}

/** Frames to decode at a time, so that the bytes of all channels stay in the processor's cache. */
const sliceFrames = 4096;

/** Decodes samples to one array per channel. Integers become -1 to 1. */
export function decodePcm(bytes: Uint8Array, layout: PcmLayout): Float32Array<ArrayBuffer>[] {
  const channels = emptyChannels(layout);
  for (let start = 0; start < layout.frames; start += sliceFrames)
    decodeSlice(bytes, layout, channels, start);
  return channels;
}

function emptyChannels({ channels, frames }: PcmLayout): Float32Array<ArrayBuffer>[] {
  return Array.from({ length: channels }, () => new Float32Array(frames));
}

function decodeSlice(bytes: Uint8Array, layout: PcmLayout, channels: Float32Array[], start: number): void {
  const end = Math.min(start + sliceFrames, layout.frames);
  const sampleBytes = bytesPerSample(layout.encoding);
  const frameBytes = sampleBytes * layout.channels;
  const at = layout.offset + start * frameBytes;
  const view = viewOf(bytes);
  channels.forEach((samples, channel) => {
    decodeRun(view, at + channel * sampleBytes, frameBytes, layout, samples.subarray(start, end));
  });
}

/** Decodes one channel. A separate loop for each encoding, since this dominates the time of opening a file. */
function decodeRun(
  view: DataView,
  at: number,
  stride: number,
  { encoding, littleEndian }: PcmLayout,
  samples: Float32Array,
): void {
  const count = samples.length;
  switch (encoding) {
    case 'u8':
      for (let i = 0; i < count; i++, at += stride) samples[i] = (view.getUint8(at) - 128) / 128;
      break;
    case 's8':
      for (let i = 0; i < count; i++, at += stride) samples[i] = view.getInt8(at) / 128;
      break;
    case 'u16':
      for (let i = 0; i < count; i++, at += stride) samples[i] = view.getUint16(at, littleEndian) / 32768 - 1;
      break;
    case 's16':
      for (let i = 0; i < count; i++, at += stride) samples[i] = view.getInt16(at, littleEndian) / 32768;
      break;
    case 'u24':
    case 's24': {
      const low = littleEndian ? 0 : 2;
      const signBit = encoding === 'u24' ? 1 << 31 : 0;
      for (let i = 0; i < count; i++, at += stride) {
        const high = (view.getUint8(at + 2 - low) << 24) ^ signBit;
        samples[i] = (high | (view.getUint8(at + 1) << 16) | (view.getUint8(at + low) << 8)) / 2147483648;
      }
      break;
    }
    case 'u32':
      for (let i = 0; i < count; i++, at += stride)
        samples[i] = view.getUint32(at, littleEndian) / 2147483648 - 1;
      break;
    case 's32':
      for (let i = 0; i < count; i++, at += stride) samples[i] = view.getInt32(at, littleEndian) / 2147483648;
      break;
    case 'f32':
      for (let i = 0; i < count; i++, at += stride)
        samples[i] = finiteOrZero(view.getFloat32(at, littleEndian));
      break;
    case 'f64':
      for (let i = 0; i < count; i++, at += stride)
        samples[i] = finiteOrZero(view.getFloat64(at, littleEndian));
      break;
    case 'ulaw':
      for (let i = 0; i < count; i++, at += stride) samples[i] = muLawSamples[view.getUint8(at)];
      break;
    case 'alaw':
      for (let i = 0; i < count; i++, at += stride) samples[i] = aLawSamples[view.getUint8(at)];
      break;
  }
}

/** Replaces NaN and infinity by silence: one such sample would permanently silence all filters after it. */
function finiteOrZero(value: number): number {
  return Number.isFinite(Math.fround(value)) ? value : 0;
}
