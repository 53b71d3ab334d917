import { blockFrames } from '../../audio/samples';
import { readWindows } from '../formats/bytes';
import { bytesPerSample, decodePcm, type PcmLayout } from '../formats/pcm-reader';
import type { TimedPiece } from './file-messages';
import type { DecodedPiece } from './piece-messages';
import { evenPiece } from './piece-size';
import { SoundBlocks } from './sound-blocks';

/** Some of the samples that lie in a file as they are. */
export interface PcmPiece {
  readonly kind: 'pcm';
  readonly file: Blob;
  readonly layout: PcmLayout;
}

/** Each takes the browser a while to begin with, however little it is. */
const pieceBytes = 2 ** 24;

/** Pieces of whole blocks. */
export function* cutPcm(file: Blob, layout: PcmLayout): Generator<TimedPiece & { piece: PcmPiece }> {
  const frameBytes = bytesPerSample(layout.encoding) * layout.channels;
  const most = Math.max(1, Math.floor(pieceBytes / frameBytes / blockFrames));
  const step = Math.ceil(evenPiece(layout.frames / blockFrames, most)) * blockFrames;
  for (let start = 0; start < layout.frames; start += step) {
    const frames = Math.min(step, layout.frames - start);
    const offset = layout.offset + start * frameBytes;
    yield {
      piece: { kind: 'pcm', file, layout: { ...layout, offset, frames } },
      gap: 0,
      isResumed: false,
      duration: 0,
      fraction: (start + frames) / layout.frames,
    };
  }
}

export async function decodePcmPiece({ file, layout }: PcmPiece): Promise<DecodedPiece> {
  const frameBytes = bytesPerSample(layout.encoding) * layout.channels;
  const end = layout.offset + layout.frames * frameBytes;
  const sound = new SoundBlocks();
  for await (const bytes of readWindows(file, layout.offset, end, blockFrames * frameBytes)) {
    const frames = bytes.length / frameBytes;
    sound.addBlocks(decodePcm(bytes, { ...layout, offset: 0, frames }));
  }
  return { sampleRate: 0, segments: sound.finish(), damaged: false };
}
