import type { Dither } from '../../audio/quantizer';
import type { PcmFormat } from './pcm-packer';

export interface PcmCodec extends PcmFormat {
  readonly kind: 'pcm';
  readonly sampleRate: number;
  readonly dither: Dither;
}

export interface FlacCodec {
  readonly kind: 'flac';
  readonly sampleRate: number;
  readonly bitDepth: number;
  readonly dither: Dither;
  readonly level: number;
}

/** Arrays for the sound of one piece after the other: fresh memory takes longer than most of what is done in it. */
export interface PieceBuffers {
  readonly channels: Float32Array<ArrayBuffer>[];
  /** For FLAC, the samples as whole numbers, block by block with one channel after the other. */
  readonly integers?: Int32Array<ArrayBuffer>;
  /** Where the bytes of the file come. */
  readonly encoded?: Uint8Array<ArrayBuffer>;
}

/** A stretch of the sound that a file is to hold. Any thread can encode it without the others. */
export interface AudioPiece {
  readonly codec: PcmCodec | FlacCodec;
  readonly buffers: PieceBuffers;
  readonly frames: number;
  /** How many pieces of the same length lie before it. */
  readonly index: number;
}

export interface EncodedPiece {
  /** They lie in the buffers, and are gone once that is filled again. */
  readonly bytes: Uint8Array<ArrayBuffer>;
  readonly buffers: PieceBuffers;
  readonly frames: number;
  /** For FLAC, how many bytes each block takes. */
  readonly blockBytes: readonly number[];
}

/** What moves with a piece to another thread. */
export function arraysToTransfer({ buffers }: AudioPiece | EncodedPiece): ArrayBufferView<ArrayBuffer>[] {
  const { channels, integers, encoded } = buffers;
  return [...channels, integers, encoded].filter((array) => array !== undefined);
}

/** Who packs the pieces of a file. */
export interface PieceEncoder {
  encode(piece: AudioPiece): Promise<EncodedPiece>;
  /** How many pieces it takes at once. */
  readonly maxPending: number;
}

/** For all channels together. */
const pieceSamples = 2 ** 18;

/** Cuts the sound of a file into pieces, has them encoded side by side, and hands them over in their order. */
export class EncodingQueue {
  readonly #codec: AudioPiece['codec'];
  readonly #encoder: PieceEncoder;
  readonly #onEncoded: (piece: EncodedPiece) => void;
  readonly #pieceFrames: number;
  readonly #pending: Promise<EncodedPiece>[] = [];
  readonly #pool: PieceBuffers[] = [];
  #buffers: PieceBuffers | null = null;
  #filled = 0;
  #index = 0;

  /** Pieces are whole blocks of `blockFrames`, but for the last one. */
  constructor(
    codec: AudioPiece['codec'],
    { channels, frames, blockFrames = 1 }: { channels: number; frames: number; blockFrames?: number },
    encoder: PieceEncoder,
    onEncoded: (piece: EncodedPiece) => void,
  ) {
    const blocks = Math.ceil(Math.min(frames, pieceSamples / channels) / blockFrames);
    this.#codec = codec;
    this.#encoder = encoder;
    this.#onEncoded = onEncoded;
    this.#pieceFrames = Math.max(1, blocks) * blockFrames;
  }

  /** Copies the first `frames` samples of each channel. */
  async write(channels: readonly Float32Array[], frames: number): Promise<void> {
    for (let at = 0; at < frames; ) {
      this.#buffers ??= this.#pool.pop() ?? this.#allocateBuffers(channels.length);
      const end = Math.min(frames, at + this.#pieceFrames - this.#filled);
      for (const [i, samples] of this.#buffers.channels.entries()) {
        samples.set(channels[i].subarray(at, end), this.#filled);
      }
      this.#filled += end - at;
      at = end;
      if (this.#filled === this.#pieceFrames) await this.#send(this.#buffers);
    }
  }

  async finish(): Promise<void> {
    if (this.#buffers) await this.#send(this.#buffers);
    while (this.#pending.length > 0) await this.#emitFirst();
  }

  #allocateBuffers(channels: number): PieceBuffers {
    return { channels: Array.from({ length: channels }, () => new Float32Array(this.#pieceFrames)) };
  }

  async #send(buffers: PieceBuffers): Promise<void> {
    const encoded = this.#encoder.encode({
      codec: this.#codec,
      buffers,
      frames: this.#filled,
      index: this.#index++,
    });
    this.#buffers = null;
    this.#filled = 0;
    this.#pending.push(encoded);
    // A failure stays, and ends the file when the piece's turn comes.
    encoded.catch(() => {});
    if (this.#pending.length >= this.#encoder.maxPending) await this.#emitFirst();
  }

  async #emitFirst(): Promise<void> {
    const piece = await this.#pending.shift()!;
    this.#onEncoded(piece);
    this.#pool.push(piece.buffers);
  }
}
