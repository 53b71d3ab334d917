import { Quantizer } from '../../audio/quantizer';
import type { DspModule } from '../../engine/dsp';
import { flacInput, openFlacEncoder } from './flac-encoder';
import { packFloats, packSteps } from './pcm-packer';
import type { FlacPacking, PackedPiece, Packer, PcmPacking, SoundPiece } from './sound-piece';

/** Packs one piece after the other in this thread. */
export function packHere(dsp: DspModule | null = null): Packer {
  return { most: 1, pack: async (piece) => packPiece(piece, dsp) };
}

/** The bytes that a file holds for a piece. Without the DSP module there is no FLAC. */
export function packPiece(piece: SoundPiece, dsp: DspModule | null): PackedPiece {
  const { packing } = piece;
  if (packing.kind === 'pcm') return packPcm(piece, packing);
  if (!dsp) throw new Error('FLAC encoding needs the DSP module.');
  return packFlac(piece, packing, dsp);
}

/** Each piece has noise of its own, so that it needs none of the others. */
function openQuantizer(
  bits: number,
  { room, index }: SoundPiece,
  { dither, sampleRate }: SoundPiece['packing'],
): Quantizer {
  const seed = Math.imul(0x9e3779b9, index + 1);
  return new Quantizer(bits, room.channels.length, dither, { rate: sampleRate, seed });
}

/** So many frames at a time stay in the processor's own memory. */
const stepFrames = 4096;

function packPcm(piece: SoundPiece, packing: PcmPacking): PackedPiece {
  const { room, frames } = piece;
  const { channels } = room;
  const { bitDepth, float, littleEndian } = packing;
  const frameBytes = (channels.length * bitDepth) / 8;
  const { packed = new Uint8Array(channels[0].length * frameBytes) } = room;
  const bytes = packed.subarray(0, frames * frameBytes);
  if (float) {
    packFloats(channels, frames, littleEndian, bytes);
  } else {
    const quantizer = openQuantizer(bitDepth, piece, packing);
    const steps = new Int32Array(stepFrames * channels.length);
    for (let at = 0; at < frames; at += stepFrames) {
      const count = Math.min(stepFrames, frames - at);
      for (const [i, samples] of channels.entries()) {
        quantizer.convert(i, samples.subarray(at), count, steps, i, channels.length);
      }
      const target = bytes.subarray(at * frameBytes, (at + count) * frameBytes);
      packSteps(steps.subarray(0, count * channels.length), packing, target);
    }
  }
  return { bytes, room: { channels, packed }, frames, blockBytes: [] };
}

function packFlac(piece: SoundPiece, packing: FlacPacking, dsp: DspModule): PackedPiece {
  const { x } = dsp;
  const { room, frames, index } = piece;
  const { channels } = room;
  const quantizer = openQuantizer(packing.bitDepth, piece, packing);
  const encoder = openFlacEncoder(packing, channels.length, dsp);
  try {
    const blockFrames = x.flac_block_size(encoder);
    x.flac_start_part(encoder, (index * channels[0].length) / blockFrames);
    const { steps = new Int32Array(channels.length * channels[0].length) } = room;
    const blockBytes: number[] = [];
    // No block takes more than its samples as they are.
    const { packed = new Uint8Array(5 * steps.length) } = room;
    let filled = 0;
    for (let at = 0; at < frames; at += blockFrames) {
      const count = Math.min(blockFrames, frames - at);
      const input = flacInput(encoder, channels.length, dsp);
      for (const [i, samples] of channels.entries()) {
        quantizer.convert(i, samples.subarray(at), count, input, i * blockFrames);
      }
      steps.set(input, at * channels.length);
      const length = x.flac_encode(encoder, count);
      packed.set(new Uint8Array(dsp.memory, x.flac_output(encoder) >>> 0, length), filled);
      filled += length;
      blockBytes.push(length);
    }
    const bytes = packed.subarray(0, filled);
    return { bytes, room: { channels, steps, packed }, frames, blockBytes };
  } finally {
    x.flac_free(encoder);
  }
}
