import { type BlockPeaks, computeBlockPeaks } from '../../audio/peaks';
import { blockFrames } from '../../audio/samples';

/** The samples of a channel in a block of a document, with the peaks for drawing. */
interface Block {
  readonly samples: Float32Array<ArrayBuffer>;
  readonly peaks: BlockPeaks;
}

/** At most one block of each channel, or silence of any length without blocks. */
export interface AudioSegment {
  readonly frames: number;
  readonly blocks: readonly Block[];
}

/**
 * Collects decoded samples directly in the blocks of a document, so that each sample is only copied once: writing to
 * newly allocated memory takes longer than most decoding.
 */
export class BlockCollector {
  readonly #segments: AudioSegment[] = [];
  #blocks: Float32Array<ArrayBuffer>[] = [];
  #filled = 0;
  #frames = 0;

  /** The total number of frames. */
  get frames(): number {
    return this.#frames;
  }

  /** Appends a copy of the samples, one array per channel. */
  add(piece: readonly Float32Array[]): void {
    const { length } = piece[0];
    for (let at = 0; at < length; ) {
      if (this.#blocks.length === 0) this.#blocks = piece.map(() => new Float32Array(blockFrames));
      const end = Math.min(length, at + blockFrames - this.#filled);
      for (const [i, samples] of this.#blocks.entries()) {
        samples.set((piece[i] ?? piece[0]).subarray(at, end), this.#filled);
      }
      this.#filled += end - at;
      this.#frames += end - at;
      at = end;
      if (this.#filled === blockFrames) this.#finishBlocks();
    }
  }

  /** Appends arrays of up to one block without copying. */
  addBlocks(channels: readonly Float32Array<ArrayBuffer>[]): void {
    this.#finishBlocks();
    this.#frames += channels[0].length;
    this.#push(channels);
  }

  addSilence(frames: number): void {
    if (frames <= 0) return;
    this.#finishBlocks();
    this.#frames += frames;
    this.#segments.push({ frames, blocks: [] });
  }

  finish(): AudioSegment[] {
    this.#finishBlocks();
    return this.#segments;
  }

  #finishBlocks(): void {
    const filled = this.#filled;
    if (filled > 0) {
      this.#push(
        filled < blockFrames ? this.#blocks.map((samples) => samples.slice(0, filled)) : this.#blocks,
      );
    }
    this.#blocks = [];
    this.#filled = 0;
  }

  #push(channels: readonly Float32Array<ArrayBuffer>[]): void {
    const blocks = channels.map((samples) => ({ samples, peaks: computeBlockPeaks(samples) }));
    this.#segments.push({ frames: channels[0].length, blocks });
  }
}
