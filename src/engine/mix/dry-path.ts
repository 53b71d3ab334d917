import { DelayLine } from './delay-line';

/** The dry signal of an effect, delayed by the effect's latency. */
export class DryPath {
  /** The current planar block, before and after the delay. */
  readonly input: Float32Array;
  readonly delayed: Float32Array;
  readonly #lines: DelayLine[];

  /** `push` gets at most `blockFrames` frames at a time. */
  constructor(channels: number, blockFrames: number) {
    this.input = new Float32Array(channels * blockFrames);
    this.delayed = new Float32Array(channels * blockFrames);
    this.#lines = Array.from({ length: channels }, () => new DelayLine(blockFrames));
  }

  delay(frames: number, rampFrames = 0): void {
    for (const line of this.#lines) line.set(frames, rampFrames);
  }

  clear(): void {
    for (const line of this.#lines) line.clear();
  }

  /** Reads and delays a planar block. */
  push(samples: Float32Array, frames: number): void {
    for (let i = 0; i < this.#lines.length * frames; i++) this.input[i] = this.delayed[i] = samples[i];
    for (let c = 0; c < this.#lines.length; c++) this.#lines[c].process(this.delayed, c * frames, frames);
  }
}
