import { type BlockPeaks, findBlockPeaks } from '../../audio/peaks';
import { blockFrames } from '../../audio/samples';

/** A channel's samples as documents share them, with the peaks that are drawn of them. */
interface Block {
  readonly samples: Float32Array<ArrayBuffer>;
  readonly peaks: BlockPeaks;
}

/** At most as many frames as a block holds, with a block for each channel, or any number of silent ones without. */
export interface SoundSegment {
  readonly frames: number;
  readonly blocks: readonly Block[];
}

/**
 * Gathers sound in the blocks that documents share, so that every sample is written once: in fresh memory that takes
 * longer than most decoding.
 */
export class SoundBlocks {
  readonly #segments: SoundSegment[] = [];
  #open: Float32Array<ArrayBuffer>[] = [];
  #filled = 0;
  #frames = 0;

  /** Those of all that was added. */
  get frames(): number {
    return this.#frames;
  }

  /** Copies a piece, an array a channel. */
  add(piece: readonly Float32Array[]): void {
    const { length } = piece[0];
    for (let at = 0; at < length; ) {
      if (this.#open.length === 0) this.#open = piece.map(() => new Float32Array(blockFrames));
      const end = Math.min(length, at + blockFrames - this.#filled);
      for (const [i, samples] of this.#open.entries()) {
        samples.set((piece[i] ?? piece[0]).subarray(at, end), this.#filled);
      }
      this.#filled += end - at;
      this.#frames += end - at;
      at = end;
      if (this.#filled === blockFrames) this.#close();
    }
  }

  /** Takes over what fills its blocks already. */
  addBlocks(channels: readonly Float32Array<ArrayBuffer>[]): void {
    this.#close();
    this.#frames += channels[0].length;
    this.#push(channels);
  }

  addSilence(frames: number): void {
    if (frames <= 0) return;
    this.#close();
    this.#frames += frames;
    this.#segments.push({ frames, blocks: [] });
  }

  finish(): SoundSegment[] {
    this.#close();
    return this.#segments;
  }

  #close(): void {
    const filled = this.#filled;
    if (filled > 0) {
      this.#push(filled < blockFrames ? this.#open.map((samples) => samples.slice(0, filled)) : this.#open);
    }
    this.#open = [];
    this.#filled = 0;
  }

  #push(channels: readonly Float32Array<ArrayBuffer>[]): void {
    const blocks = channels.map((samples) => ({ samples, peaks: findBlockPeaks(samples) }));
    this.#segments.push({ frames: channels[0].length, blocks });
  }
}
