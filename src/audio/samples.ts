import type { BlockPeaks } from './peaks';

/** The largest number of samples in a block. Small, so that data derived from a block is small, too. */
export const blockFrames = 65536;

let blockCount = 0;

/** An immutable block of up to 65536 samples, shared by any number of channels, states and clipboards. */
export class SampleBlock {
  /** Unique for the lifetime of the page. A key for caches of derived data. */
  readonly id = ++blockCount;
  readonly data: Float32Array;
  /** Computed when the block is first drawn, unless they came with the samples. */
  peaks: BlockPeaks | null;

  constructor(data: Float32Array, peaks: BlockPeaks | null = null) {
    this.data = data;
    this.peaks = peaks;
  }
}

/** An immutable slice of a block. */
export interface SamplePiece {
  readonly block: SampleBlock;
  readonly offset: number;
  readonly length: number;
}

/**
 * One channel of audio: an immutable piece table. Edits create a new channel from the pieces of the old one, so they
 * only copy the samples that they change, and undo copies none.
 */
export class SampleChannel {
  static readonly #empty = new SampleChannel([]);

  readonly pieces: readonly SamplePiece[];
  /** The position of each piece in the channel, followed by the length. */
  readonly starts: Float64Array;
  readonly length: number;

  constructor(pieces: readonly SamplePiece[]) {
    this.pieces = pieces.every((piece) => piece.length > 0)
      ? pieces
      : pieces.filter((piece) => piece.length > 0);
    this.starts = new Float64Array(this.pieces.length + 1);
    let length = 0;
    for (let i = 0; i < this.pieces.length; i++) this.starts[i + 1] = length += this.pieces[i].length;
    this.length = length;
  }

  static empty(): SampleChannel {
    return SampleChannel.#empty;
  }

  /** Uses the array without copying it: the caller must not write to it again. */
  static fromSamples(samples: Float32Array): SampleChannel {
    const pieces: SamplePiece[] = [];
    for (let start = 0; start < samples.length; start += blockFrames) {
      const data = samples.length <= blockFrames ? samples : samples.subarray(start, start + blockFrames);
      pieces.push({ block: new SampleBlock(data), offset: 0, length: data.length });
    }
    return new SampleChannel(pieces);
  }

  /** Silence of any length, made of slices of one block. */
  static silence(length: number): SampleChannel {
    const pieces: SamplePiece[] = [];
    for (let left = length; left > 0; left -= blockFrames) {
      pieces.push({ block: silentBlock(), offset: 0, length: Math.min(left, blockFrames) });
    }
    return new SampleChannel(pieces);
  }

  /**
   * Finds the piece with a frame by binary search. Returns the first one for frames before the start, the last one for
   * frames past the end.
   */
  pieceIndex(frame: number): number {
    let low = 0;
    let high = Math.max(0, this.pieces.length - 1);
    while (low < high) {
      const middle = (low + high + 1) >> 1;
      if (this.starts[middle] <= frame) low = middle;
      else high = middle - 1;
    }
    return low;
  }

  /** The frames from `start` up to `end`. For the whole range, this same object. */
  slice(start: number, end = this.length): SampleChannel {
    const from = clampFrame(start, 0, this.length);
    const to = clampFrame(end, from, this.length);
    if (from === 0 && to === this.length) return this;
    return from === to ? SampleChannel.empty() : new SampleChannel(this.#piecesBetween(from, to));
  }

  concat(...others: SampleChannel[]): SampleChannel {
    return new SampleChannel([this, ...others].flatMap((channel) => channel.pieces));
  }

  /** Replaces the frames from `start` up to `end` by `insert`. */
  splice(start: number, end: number, insert = SampleChannel.empty()): SampleChannel {
    const before = this.#piecesBetween(0, clampFrame(start, 0, this.length));
    const after = this.#piecesBetween(clampFrame(end, 0, this.length), this.length);
    return new SampleChannel([...before, ...insert.pieces, ...after]);
  }

  /** Copies `count` samples from `frame` on into `target`, padded with zeros outside of the channel. */
  read(frame: number, target: Float32Array, offset = 0, count = target.length - offset): Float32Array {
    const end = offset + count;
    let at = offset;
    let from = frame;
    if (from < 0) {
      at = Math.min(end, offset - from);
      target.fill(0, offset, at);
      from = 0;
    }
    for (let i = this.pieceIndex(from); at < end && from < this.length; i++) {
      const { block, offset: pieceOffset, length } = this.pieces[i];
      const skipped = from - this.starts[i];
      const run = Math.min(length - skipped, end - at);
      const first = pieceOffset + skipped;
      target.set(block.data.subarray(first, first + run), at);
      at += run;
      from += run;
    }
    return target.fill(0, at, end);
  }

  toArray(start = 0, end = this.length): Float32Array<ArrayBuffer> {
    const samples = new Float32Array(Math.max(0, end - start));
    this.read(start, samples);
    return samples;
  }

  /** Overwrites the channel from `frame` on with `samples`, which are not copied. It may grow. */
  write(frame: number, samples: Float32Array): SampleChannel {
    return this.splice(frame, frame + samples.length, SampleChannel.fromSamples(samples));
  }

  /** Calls `visit` for the samples from `start` up to `end`, piece by piece and without copying them. */
  forEachRun(start: number, end: number, visit: (samples: Float32Array, frame: number) => void): void {
    const to = Math.min(end, this.length);
    let from = Math.max(0, start);
    for (let i = this.pieceIndex(from); from < to; i++) {
      const { block, offset, length } = this.pieces[i];
      const skipped = from - this.starts[i];
      const run = Math.min(length - skipped, to - from);
      visit(block.data.subarray(offset + skipped, offset + skipped + run), from);
      from += run;
    }
  }

  #piecesBetween(from: number, to: number): SamplePiece[] {
    const pieces: SamplePiece[] = [];
    for (let i = this.pieceIndex(from); i < this.pieces.length && this.starts[i] < to; i++) {
      const piece = this.pieces[i];
      const start = Math.max(0, from - this.starts[i]);
      const end = Math.min(piece.length, to - this.starts[i]);
      const whole = start === 0 && end === piece.length;
      pieces.push(whole ? piece : { block: piece.block, offset: piece.offset + start, length: end - start });
    }
    return pieces;
  }
}

let silent: SampleBlock | undefined;

function silentBlock(): SampleBlock {
  silent ??= new SampleBlock(new Float32Array(blockFrames));
  return silent;
}

function clampFrame(frame: number, low: number, high: number): number {
  return Math.min(high, Math.max(low, Math.floor(frame)));
}
