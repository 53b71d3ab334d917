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

/** Reusable arrays for a piece. Allocating new ones takes longer than most of the encoding. */
export interface PieceBuffers {
  readonly channels: Float32Array<ArrayBuffer>[];
  /** For FLAC: the quantized samples in blocks, each with one channel after the other. */
  readonly integers?: Int32Array<ArrayBuffer>;
  /** The output buffer. */
  readonly encoded?: Uint8Array<ArrayBuffer>;
}

/** A piece of audio that can be encoded independently in any thread. */
export interface AudioPiece {
  readonly codec: PcmCodec | FlacCodec;
  readonly buffers: PieceBuffers;
  readonly frames: number;
  /** Its index among all pieces, which have the same length. */
  readonly index: number;
}

export interface EncodedPiece {
  /** A view of the output buffer, valid until that is reused. */
  readonly bytes: Uint8Array<ArrayBuffer>;
  readonly buffers: PieceBuffers;
  readonly frames: number;
  /** For FLAC: the size of each block in bytes. */
  readonly blockBytes: readonly number[];
}

/** The arrays to transfer to another thread. */
export function arraysToTransfer({ buffers }: AudioPiece | EncodedPiece): ArrayBufferView<ArrayBuffer>[] {
  const { channels, integers, encoded } = buffers;
  return [...channels, integers, encoded].filter((array) => array !== undefined);
}

/** Encodes pieces, in this thread or others. */
export interface PieceEncoder {
  encode(piece: AudioPiece): Promise<EncodedPiece>;
  /** The maximum number of pieces to encode concurrently. */
  readonly maxPending: number;
}

/** The size of a piece in samples, all channels together. */
const pieceSamples = 2 ** 18;

/** Divides audio into pieces, encodes them concurrently, and returns the results in order. */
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

  /** The length of all pieces but the last is a multiple of `blockFrames`. */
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
    // The rejection is handled when the piece is awaited.
    encoded.catch(() => {});
    if (this.#pending.length >= this.#encoder.maxPending) await this.#emitFirst();
  }

  async #emitFirst(): Promise<void> {
    const piece = await this.#pending.shift()!;
    this.#onEncoded(piece);
    this.#pool.push(piece.buffers);
  }
}
