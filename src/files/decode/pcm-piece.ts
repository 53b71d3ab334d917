import { blockFrames } from '../../audio/samples';
import { readWindows } from '../formats/bytes';
import { bytesPerSample, decodePcm, type PcmLayout } from '../formats/pcm-reader';
import { BlockCollector } from './block-collector';
import type { TimedPiece } from './file-messages';
import type { DecodedPiece } from './piece-messages';
import { balancedPieceSize } from './piece-size';

/** A range of uncompressed samples in a file. */
export interface PcmPiece {
  readonly kind: 'pcm';
  readonly file: Blob;
  readonly layout: PcmLayout;
}

/** The maximum size of a piece. Heuristic. Smaller: the constant overhead of each read dominates. */
const pieceBytes = 2 ** 24;

/** Divides uncompressed samples into pieces of whole blocks. */
export function* splitPcm(file: Blob, layout: PcmLayout): Generator<TimedPiece & { piece: PcmPiece }> {
  const frameBytes = bytesPerSample(layout.encoding) * layout.channels;
  const maxBlocks = Math.max(1, Math.floor(pieceBytes / frameBytes / blockFrames));
  const step = Math.ceil(balancedPieceSize(layout.frames / blockFrames, maxBlocks)) * blockFrames;
  for (let start = 0; start < layout.frames; start += step) {
    const frames = Math.min(step, layout.frames - start);
    const offset = layout.offset + start * frameBytes;
    yield {
      piece: { kind: 'pcm', file, layout: { ...layout, offset, frames } },
      gap: 0,
      followsDamage: false,
      duration: 0,
      fraction: (start + frames) / layout.frames,
    };
  }
}

export async function decodePcmPiece({ file, layout }: PcmPiece): Promise<DecodedPiece> {
  const frameBytes = bytesPerSample(layout.encoding) * layout.channels;
  const end = layout.offset + layout.frames * frameBytes;
  const blocks = new BlockCollector();
  for await (const bytes of readWindows(file, layout.offset, end, blockFrames * frameBytes)) {
    const frames = bytes.length / frameBytes;
    blocks.addBlocks(decodePcm(bytes, { ...layout, offset: 0, frames }));
  }
  return { sampleRate: 0, segments: blocks.finish(), damaged: false };
}
