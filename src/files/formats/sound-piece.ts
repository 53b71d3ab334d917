import type { Dither } from '../../audio/quantizer';
import type { PcmFormat } from './pcm-packer';

export interface PcmPacking extends PcmFormat {
  readonly kind: 'pcm';
  readonly sampleRate: number;
  readonly dither: Dither;
}

export interface FlacPacking {
  readonly kind: 'flac';
  readonly sampleRate: number;
  readonly bitDepth: number;
  readonly dither: Dither;
  readonly level: number;
}

/** Arrays for the sound of one piece after the other: fresh memory takes longer than most of what is done in it. */
export interface PieceRoom {
  readonly channels: Float32Array<ArrayBuffer>[];
  /** For FLAC, the samples as whole numbers, block by block with one channel after the other. */
  readonly steps?: Int32Array<ArrayBuffer>;
  /** Where the bytes of the file come. */
  readonly packed?: Uint8Array<ArrayBuffer>;
}

/** A stretch of the sound that a file is to hold. Any thread can pack it without the others. */
export interface SoundPiece {
  readonly packing: PcmPacking | FlacPacking;
  readonly room: PieceRoom;
  readonly frames: number;
  /** How many pieces of the same length lie before it. */
  readonly index: number;
}

export interface PackedPiece {
  /** They lie in the room, and are gone once that is filled again. */
  readonly bytes: Uint8Array<ArrayBuffer>;
  readonly room: PieceRoom;
  readonly frames: number;
  /** For FLAC, how many bytes each block takes. */
  readonly blockBytes: readonly number[];
}

/** What moves with a piece to another thread. */
export function arraysOf({ room }: SoundPiece | PackedPiece): ArrayBufferView<ArrayBuffer>[] {
  const { channels, steps, packed } = room;
  return [...channels, steps, packed].filter((array) => array !== undefined);
}

/** Who packs the pieces of a file. */
export interface Packer {
  pack(piece: SoundPiece): Promise<PackedPiece>;
  /** How many pieces it takes at once. */
  readonly most: number;
}

/** For all channels together. */
const pieceSamples = 2 ** 18;

/** Cuts the sound of a file into pieces, has them packed side by side, and hands them over in their order. */
export class PackingQueue {
  readonly #packing: SoundPiece['packing'];
  readonly #packer: Packer;
  readonly #take: (piece: PackedPiece) => void;
  readonly #pieceFrames: number;
  readonly #packed: Promise<PackedPiece>[] = [];
  readonly #spare: PieceRoom[] = [];
  #room: PieceRoom | null = null;
  #filled = 0;
  #index = 0;

  /** Pieces are whole blocks of `blockFrames`, but for the last one. */
  constructor(
    packing: SoundPiece['packing'],
    { channels, frames, blockFrames = 1 }: { channels: number; frames: number; blockFrames?: number },
    packer: Packer,
    take: (piece: PackedPiece) => void,
  ) {
    const blocks = Math.ceil(Math.min(frames, pieceSamples / channels) / blockFrames);
    this.#packing = packing;
    this.#packer = packer;
    this.#take = take;
    this.#pieceFrames = Math.max(1, blocks) * blockFrames;
  }

  /** Copies the first `frames` samples of each channel. */
  async write(channels: readonly Float32Array[], frames: number): Promise<void> {
    for (let at = 0; at < frames; ) {
      this.#room ??= this.#spare.pop() ?? this.#makeRoom(channels.length);
      const end = Math.min(frames, at + this.#pieceFrames - this.#filled);
      for (const [i, samples] of this.#room.channels.entries()) {
        samples.set(channels[i].subarray(at, end), this.#filled);
      }
      this.#filled += end - at;
      at = end;
      if (this.#filled === this.#pieceFrames) await this.#send(this.#room);
    }
  }

  async finish(): Promise<void> {
    if (this.#room) await this.#send(this.#room);
    while (this.#packed.length > 0) await this.#takeFirst();
  }

  #makeRoom(channels: number): PieceRoom {
    return { channels: Array.from({ length: channels }, () => new Float32Array(this.#pieceFrames)) };
  }

  async #send(room: PieceRoom): Promise<void> {
    const packed = this.#packer.pack({
      packing: this.#packing,
      room,
      frames: this.#filled,
      index: this.#index++,
    });
    this.#room = null;
    this.#filled = 0;
    this.#packed.push(packed);
    // A failure stays, and ends the file when the piece's turn comes.
    packed.catch(() => {});
    if (this.#packed.length >= this.#packer.most) await this.#takeFirst();
  }

  async #takeFirst(): Promise<void> {
    const piece = await this.#packed.shift()!;
    this.#take(piece);
    this.#spare.push(piece.room);
  }
}
