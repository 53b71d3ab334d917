import { DelayLine } from './delay-line';

/** Keeps a signal as it was before an effect, and hands it on as late as the effect is. */
export class DryPath {
  /** The signal of the piece at hand, channel after channel: as it came in, and late. */
  readonly early: Float32Array;
  readonly late: Float32Array;
  readonly #lines: DelayLine[];

  /** Takes in at most `blockFrames` frames at a time. */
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

  /** Takes in channels that follow each other in `samples`. */
  take(samples: Float32Array, frames: number): void {
    for (let i = 0; i < this.#lines.length * frames; i++) this.early[i] = this.late[i] = samples[i];
    for (let c = 0; c < this.#lines.length; c++) this.#lines[c].process(this.late, c * frames, frames);
  }
}
