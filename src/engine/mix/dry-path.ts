import { DelayLine } from './delay-line';

/** The dry signal of an effect, delayed by the effect's latency. */
export class DryPath {
  /** The current block, channel after channel: before and after the delay. */
  readonly early: Float32Array;
  readonly late: Float32Array;
  readonly #lines: DelayLine[];

  /** `take` gets at most `blockFrames` frames at a time. */
  constructor(channels: number, blockFrames: number) {
    this.early = new Float32Array(channels * blockFrames);
    this.late = new Float32Array(channels * blockFrames);
    this.#lines = Array.from({ length: channels }, () => new DelayLine(blockFrames));
  }

  delay(frames: number, glide = 0): void {
    for (const line of this.#lines) line.set(frames, glide);
  }

  clear(): void {
    for (const line of this.#lines) line.clear();
  }

  /** Reads and delays a block from `samples`, channel after channel. */
  take(samples: Float32Array, frames: number): void {
    for (let i = 0; i < this.#lines.length * frames; i++) this.early[i] = this.late[i] = samples[i];
    for (let c = 0; c < this.#lines.length; c++) this.#lines[c].process(this.late, c * frames, frames);
  }
}
