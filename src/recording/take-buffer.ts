import { mixToMono } from '../audio/channels';
import { blockFrames, SampleBlock, SampleChannel, type SamplePiece } from '../audio/samples';

export interface TakeOptions {
  /** The number of frames to drop from the start. */
  skip?: number;
  /** The maximum length, in frames. */
  limit?: number;
}

/**
 * The growing take of a recording. Its samples are copied once, into blocks that are shared with all channels that
 * `toChannels` returns: these cost nothing, however long the take is.
 */
export class TakeBuffer {
  /** In frames. */
  length = 0;
  /** The largest sample so far, linear. */
  peak = 0;
  #limit: number;
  #skip: number;
  /** The number of frames in the current blocks. */
  #filled = 0;
  #currentBlocks: Float32Array[] = [];
  /** The full blocks of each channel. */
  readonly #fullBlocks: SamplePiece[][];

  constructor(channels: number, { skip = 0, limit = Number.POSITIVE_INFINITY }: TakeOptions = {}) {
    this.#limit = limit;
    this.#skip = skip;
    this.#fullBlocks = Array.from({ length: channels }, () => []);
  }

  get full(): boolean {
    return this.length >= this.#limit;
  }

  /** Appends a block of input with any number of channels. Returns the number of frames that were kept. */
  append(input: readonly Float32Array[]): number {
    const frames = input[0]?.length ?? 0;
    const start = Math.min(this.#skip, frames);
    this.#skip -= start;
    const end = Math.min(frames, start + this.#limit - this.length);
    if (end <= start) return 0;
    const channels = fitInput(input, this.#fullBlocks.length);
    for (let frame = start; frame < end; ) frame += this.#fill(channels, frame, end);
    return end - start;
  }

  /** Drops the next frames of the input. */
  skip(frames: number): void {
    this.#skip += frames;
  }

  /** Ignores all further input. */
  close(): void {
    this.#limit = this.length;
  }

  /** Returns the take as it is now. Appending to it doesn't change these channels. */
  toChannels(): SampleChannel[] {
    const length = this.#filled;
    return this.#fullBlocks.map((pieces, c) => {
      if (length === 0) return new SampleChannel([...pieces]);
      const block = new SampleBlock(this.#currentBlocks[c].subarray(0, length));
      return new SampleChannel([...pieces, { block, offset: 0, length }]);
    });
  }

  /** Copies frames until the current blocks are full. Returns their number. */
  #fill(channels: readonly Float32Array[], start: number, end: number): number {
    if (this.#filled === 0) this.#currentBlocks = channels.map(() => new Float32Array(blockFrames));
    const filled = this.#filled;
    const count = Math.min(end - start, blockFrames - filled);
    let { peak } = this;
    channels.forEach((samples, c) => {
      const block = this.#currentBlocks[c];
      for (let i = 0; i < count; i++) {
        const sample = samples[start + i];
        block[filled + i] = sample;
        peak = Math.max(peak, Math.abs(sample));
      }
    });
    this.peak = peak;
    this.length += count;
    this.#filled = (filled + count) % blockFrames;
    if (this.#filled === 0) this.#finishBlocks();
    return count;
  }

  #finishBlocks(): void {
    this.#currentBlocks.forEach((data, c) => {
      this.#fullBlocks[c].push({ block: new SampleBlock(data), offset: 0, length: blockFrames });
    });
  }
}

/** Converts the input to a number of channels: downmixes it to mono, or repeats the last channel. */
export function fitInput(input: readonly Float32Array[], count: number): readonly Float32Array[] {
  if (input.length === count) return input;
  if (count === 1) return [mixToMono(input)];
  return Array.from({ length: count }, (_, c) => input[Math.min(c, input.length - 1)]);
}
