import { Quantizer } from '../../audio/quantizer';
import type { DspModule } from '../../engine/dsp';
import type { AudioPiece, EncodedPiece, FlacCodec, PcmCodec, PieceEncoder } from './encoding-queue';
import { flacInput, openFlacEncoder } from './flac-encoder';
import { packFloats, packIntegers } from './pcm-packer';

/** An encoder that processes pieces one by one in this thread. */
export function encodeInThisThread(dsp: DspModule | null = null): PieceEncoder {
  return { maxPending: 1, encode: async (piece) => encodePiece(piece, dsp) };
}

/** Encodes a piece. FLAC needs the DSP module. */
export function encodePiece(piece: AudioPiece, dsp: DspModule | null): EncodedPiece {
  const { codec } = piece;
  if (codec.kind === 'pcm') return encodePcm(piece, codec);
  if (!dsp) throw new Error('FLAC encoding needs the DSP module.');
  return encodeFlac(piece, codec, dsp);
}

/** Each piece has its own dither seed, so that pieces are independent of each other. */
function openQuantizer(
  bits: number,
  { buffers, index }: AudioPiece,
  { dither, sampleRate }: AudioPiece['codec'],
): Quantizer {
  const seed = Math.imul(0x9e3779b9, index + 1);
  return new Quantizer(bits, buffers.channels.length, dither, { rate: sampleRate, seed });
}

/** Frames to quantize at a time, so that they stay in the processor's cache. */
const cacheFrames = 4096;

function encodePcm(piece: AudioPiece, codec: PcmCodec): EncodedPiece {
  const { buffers, frames } = piece;
  const { channels } = buffers;
  const { bitDepth, float, littleEndian } = codec;
  const frameBytes = (channels.length * bitDepth) / 8;
  const { encoded = new Uint8Array(channels[0].length * frameBytes) } = buffers;
  const bytes = encoded.subarray(0, frames * frameBytes);
  if (float) {
    packFloats(channels, frames, littleEndian, bytes);
  } else {
    const quantizer = openQuantizer(bitDepth, piece, codec);
    const integers = new Int32Array(cacheFrames * channels.length);
    for (let at = 0; at < frames; at += cacheFrames) {
      const count = Math.min(cacheFrames, frames - at);
      for (const [i, samples] of channels.entries()) {
        quantizer.convert(i, samples.subarray(at), count, integers, i, channels.length);
      }
      const target = bytes.subarray(at * frameBytes, (at + count) * frameBytes);
      packIntegers(integers.subarray(0, count * channels.length), codec, target);
    }
  }
  return { bytes, buffers: { channels, encoded }, frames, blockBytes: [] };
}

function encodeFlac(piece: AudioPiece, codec: FlacCodec, dsp: DspModule): EncodedPiece {
  const { x } = dsp;
  const { buffers, frames, index } = piece;
  const { channels } = buffers;
  const quantizer = openQuantizer(codec.bitDepth, piece, codec);
  const encoder = openFlacEncoder(codec, channels.length, dsp);
  try {
    const blockFrames = x.flac_block_size(encoder);
    x.flac_start_part(encoder, (index * channels[0].length) / blockFrames);
    const { integers = new Int32Array(channels.length * channels[0].length) } = buffers;
    const blockBytes: number[] = [];
    // A FLAC block is never larger than its verbatim samples.
    const { encoded = new Uint8Array(5 * integers.length) } = buffers;
    let filled = 0;
    for (let at = 0; at < frames; at += blockFrames) {
      const count = Math.min(blockFrames, frames - at);
      const input = flacInput(encoder, channels.length, dsp);
      for (const [i, samples] of channels.entries()) {
        quantizer.convert(i, samples.subarray(at), count, input, i * blockFrames);
      }
      integers.set(input, at * channels.length);
      const length = x.flac_encode(encoder, count);
      encoded.set(new Uint8Array(dsp.memory, x.flac_output(encoder) >>> 0, length), filled);
      filled += length;
      blockBytes.push(length);
    }
    const bytes = encoded.subarray(0, filled);
    return { bytes, buffers: { channels, integers, encoded }, frames, blockBytes };
  } finally {
    x.flac_free(encoder);
  }
}
