import type { AudioSegment } from './block-collector';
import type { FlacPiece } from './flac-piece';
import type { PacketPiece } from './packet-piece';
import type { PcmPiece } from './pcm-piece';

/** A part of a file that can be decoded independently in any thread, in a few hundredths of a second. */
export type FilePiece = PcmPiece | FlacPiece | PacketPiece;

/** The arrays to transfer to another thread. */
export function bytesOf(piece: FilePiece): Uint8Array<ArrayBuffer>[] {
  return piece.kind === 'packets' ? [piece.run.bytes] : [];
}

export interface DecodedPiece {
  /** May be twice the declared rate (HE-AAC). 0: not contained in the piece. */
  readonly sampleRate: number;
  /** Empty: nothing could be decoded. */
  readonly segments: readonly AudioSegment[];
  /** The position of the first frame in the stream, if the format contains it. */
  readonly position?: number;
  /** Whether a part could not be decoded and is silent. */
  readonly damaged: boolean;
}

export interface PieceProtocol {
  /** Without the DSP module, FLAC fails and peaks take longer. */
  request: { piece: FilePiece; module: WebAssembly.Module | null };
  result: DecodedPiece;
}
