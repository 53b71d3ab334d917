import type { DspModule } from '../../engine/dsp';
import { readBytes } from '../formats/bytes';
import type { DecodedPiece } from './piece-messages';
import { SoundBlocks } from './sound-blocks';

/** The frames of a FLAC stream that begin from one byte of a file up to another. */
export interface FlacPiece {
  readonly kind: 'flac';
  readonly file: Blob;
  readonly start: number;
  readonly end: number;
  readonly sampleRate: number;
  readonly channels: number;
  readonly bitDepth: number;
  /** In all frames but the last, or at most. */
  readonly blockFrames: number;
}

/** What a frame needs beside its samples as they are. */
const frameOverhead = 1024;

/** Frames tell where they belong, so what is damaged between them stays silent. */
export async function decodeFlacPiece(piece: FlacPiece, dsp: DspModule | undefined): Promise<DecodedPiece> {
  if (!dsp) throw new Error('FLAC decoding needs the DSP module.');
  const { file, start, end, sampleRate, channels, bitDepth, blockFrames } = piece;
  const longestFrame = Math.ceil((blockFrames * channels * (bitDepth + 1)) / 8) + frameOverhead;
  const bytes = await readBytes(file, start, end + longestFrame);
  const { x } = dsp;
  const decoder = x.unflac_new(bytes.length, channels, bitDepth, blockFrames);
  if (!decoder) throw new Error('There is not enough memory to decode this file.');
  try {
    new Uint8Array(dsp.memory, x.unflac_input(decoder) >>> 0, bytes.length).set(bytes);
    const output = x.unflac_output(decoder) >>> 0;
    const sound = new SoundBlocks();
    let position: number | undefined;
    let damaged = false;
    for (let at = x.unflac_read(decoder, 0, bytes.length); at > 0; ) {
      if (x.unflac_start(decoder) >= end - start) break;
      const frameAt = x.unflac_position(decoder);
      position ??= frameAt;
      const missing = frameAt - position - sound.frames;
      damaged ||= missing > 0;
      sound.addSilence(missing);
      const frames = x.unflac_frames(decoder);
      const planes = Array.from(
        { length: channels },
        (_, channel) => new Float32Array(dsp.memory, output + 4 * channel * blockFrames, frames),
      );
      sound.add(planes);
      at = x.unflac_read(decoder, at, bytes.length);
    }
    return { sampleRate, segments: sound.finish(), position, damaged };
  } finally {
    x.unflac_free(decoder);
  }
}
