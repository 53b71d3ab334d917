import type { DspModule } from '../../engine/dsp';
import { readBytes } from '../formats/bytes';
import { BlockCollector } from './block-collector';
import type { DecodedPiece } from './piece-messages';

/** The frames of a FLAC stream that start within a byte range of a file. */
export interface FlacPiece {
  readonly kind: 'flac';
  readonly file: Blob;
  readonly start: number;
  readonly end: number;
  readonly sampleRate: number;
  readonly channels: number;
  readonly bitDepth: number;
  /** The block size in samples per channel, or its maximum. */
  readonly blockFrames: number;
}

/** An upper limit for the headers of a frame in bytes. */
const frameOverhead = 1024;

/** Decodes the frames of a piece. Frames contain their position, so damaged ones are replaced by silence. */
export async function decodeFlacPiece(piece: FlacPiece, dsp: DspModule | undefined): Promise<DecodedPiece> {
  if (!dsp) throw new Error('FLAC decoding needs the DSP module.');
  const { file, start, end, sampleRate, channels, bitDepth, blockFrames } = piece;
  const maxFrameBytes = Math.ceil((blockFrames * channels * (bitDepth + 1)) / 8) + frameOverhead;
  const bytes = await readBytes(file, start, end + maxFrameBytes);
  const { x } = dsp;
  const decoder = x.unflac_new(bytes.length, channels, bitDepth, blockFrames);
  if (!decoder) throw new Error('There is not enough memory to decode this file.');
  try {
    new Uint8Array(dsp.memory, x.unflac_input(decoder) >>> 0, bytes.length).set(bytes);
    const output = x.unflac_output(decoder) >>> 0;
    const blocks = new BlockCollector();
    let position: number | undefined;
    let damaged = false;
    for (let at = x.unflac_read(decoder, 0, bytes.length); at > 0; ) {
      if (x.unflac_start(decoder) >= end - start) break;
      const frameAt = x.unflac_position(decoder);
      position ??= frameAt;
      const missing = frameAt - position - blocks.frames;
      damaged ||= missing > 0;
      blocks.addSilence(missing);
      const frames = x.unflac_frames(decoder);
      const planes = Array.from(
        { length: channels },
        (_, channel) => new Float32Array(dsp.memory, output + 4 * channel * blockFrames, frames),
      );
      blocks.add(planes);
      at = x.unflac_read(decoder, at, bytes.length);
    }
    return { sampleRate, segments: blocks.finish(), position, damaged };
  } finally {
    x.unflac_free(decoder);
  }
}
