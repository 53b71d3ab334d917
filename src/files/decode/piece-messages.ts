import type { FlacPiece } from './flac-piece';
import type { PacketPiece } from './packet-piece';
import type { PcmPiece } from './pcm-piece';
import type { SoundSegment } from './sound-blocks';

/** A part of a file that any thread decodes without the others, in a few hundredths of a second. */
export type FilePiece = PcmPiece | FlacPiece | PacketPiece;

/** What of a piece moves from thread to thread with it. */
export function bytesOf(piece: FilePiece): Uint8Array<ArrayBuffer>[] {
  return piece.kind === 'packets' ? [piece.run.bytes] : [];
}

export interface DecodedPiece {
  /** For some streams this is twice the rate that they state; 0 where the piece doesn't tell. */
  readonly sampleRate: number;
  /** Empty when nothing could be decoded. */
  readonly segments: readonly SoundSegment[];
  /** The first frame's place in its stream, where that tells. */
  readonly position?: number;
  /** Whether some of it could not be decoded, and is silent. */
  readonly damaged: boolean;
}

export interface PieceProtocol {
  /** Without the DSP module, FLAC fails and peaks take longer. */
  request: { piece: FilePiece; module: WebAssembly.Module | null };
  result: DecodedPiece;
}
