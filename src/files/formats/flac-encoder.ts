import type { DspModule } from '../../engine/dsp';
import type { FlacCodec } from './encoding-queue';

/** Creates an encoder in the DSP module. The caller has to free it. */
export function openFlacEncoder(
  { sampleRate, bitDepth, level }: FlacCodec,
  channels: number,
  { x }: DspModule,
): number {
  const encoder = x.flac_new(sampleRate, channels, bitDepth, level);
  if (!encoder) throw new Error('These settings cannot be written as FLAC.');
  return encoder;
}

/**
 * Returns the input buffer of an encoder, with one channel after the other. Valid until the next call into the module.
 */
export function flacInput(
  encoder: number,
  channels: number,
  { x, memory }: DspModule,
): Int32Array<ArrayBuffer> {
  return new Int32Array(memory, x.flac_input(encoder) >>> 0, channels * x.flac_block_size(encoder));
}
