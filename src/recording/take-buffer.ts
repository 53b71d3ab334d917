import { mixToMono } from '../audio/channels';
import { blockFrames, SampleBlock, SampleChannel, type SamplePiece } from '../audio/samples';

export interface TakeOptions {
  /** Frames to drop from the front. */
  skip?: number;
  /** Most frames to keep. */
  limit?: number;
}

/**
 * The take that a recording is gathering. Its samples are copied once, into blocks that the channels it hands
 * out share, so looking at it costs nothing, however long it has grown.
 */
export class TakeBuffer {
  /** In frames. */
  length = 0;
  /** The largest sample so far, linear. */
  peak = 0;
  #limit: number;
  #skip: number;
  #filled = 0;
  #tails: Float32Array[] = [];
  /** The full blocks of each channel. */
  readonly #sealed: SamplePiece[][];

  constructor(channels: number, { skip = 0, limit = Number.POSITIVE_INFINITY }: TakeOptions = {}) {
    this.#limit = limit;
    this.#skip = skip;
    this.#sealed = Array.from({ length: channels }, () => []);
  }

  get full(): boolean {
    return this.length >= this.#limit;
  }

  /** Takes a block of input, of any number of channels. Returns how many of its frames were kept. */
  append(input: readonly Float32Array[]): number {
    const frames = input[0]?.length ?? 0;
    const start = Math.min(this.#skip, frames);
    this.#skip -= start;
    const end = Math.min(frames, start + this.#limit - this.length);
    if (end <= start) return 0;
    const channels = fitInput(input, this.#sealed.length);
    for (let frame = start; frame < end; ) frame += this.#fill(channels, frame, end);
    return end - start;
  }

  /** Drops the next frames. */
  skip(frames: number): void {
    this.#skip += frames;
  }

  /** Keeps nothing from now on. */
  close(): void {
    this.#limit = this.length;
  }

  /** The take as it is now. What is appended later leaves these channels alone. */
  toChannels(): SampleChannel[] {
    const length = this.#filled;
    return this.#sealed.map((pieces, c) => {
      if (length === 0) return new SampleChannel([...pieces]);
      const block = new SampleBlock(this.#tails[c].subarray(0, length));
      return new SampleChannel([...pieces, { block, offset: 0, length }]);
    });
  }

  /** Copies as much as the current blocks have room for, and returns how much that was. */
  #fill(channels: readonly Float32Array[], start: number, end: number): number {
    if (this.#filled === 0) this.#tails = channels.map(() => new Float32Array(blockFrames));
    const filled = this.#filled;
    const run = Math.min(end - start, blockFrames - filled);
    let { peak } = this;
    channels.forEach((samples, c) => {
      const tail = this.#tails[c];
      for (let i = 0; i < run; i++) {
        const sample = samples[start + i];
        tail[filled + i] = sample;
        peak = Math.max(peak, Math.abs(sample));
      }
    });
    this.peak = peak;
    this.length += run;
    this.#filled = (filled + run) % blockFrames;
    if (this.#filled === 0) this.#seal();
    return run;
  }

  #seal(): void {
    this.#tails.forEach((data, c) => {
      this.#sealed[c].push({ block: new SampleBlock(data), offset: 0, length: blockFrames });
    });
  }
}

/** The input as so many channels: its mean for mono, else its last channel for those that it lacks. */
export function fitInput(input: readonly Float32Array[], count: number): readonly Float32Array[] {
  if (input.length === count) return input;
  if (count === 1) return [mixToMono(input)];
  return Array.from({ length: count }, (_, c) => input[Math.min(c, input.length - 1)]);
}
