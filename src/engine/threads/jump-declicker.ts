import { cosineCurve, fadeCurve } from '../mix/fade';

/**
 * Removes the clicks of seeks and other jumps during playback: the last sample before a jump crossfades to the sound
 * after it, over a fixed number of frames.
 */
export class JumpDeclicker {
  readonly #frames: number;
  readonly #last = [0, 0];
  /** The last samples before the jump. */
  readonly #held = [0, 0];
  #remaining = 0;
  /** The numbers of frames until the next discontinuities, ascending. */
  #discontinuities: number[] = [];

  constructor(frames: number) {
    this.#frames = frames;
  }

  /** Playback starts from silence. Its first sample needs no crossfade. */
  reset(): void {
    this.#last.fill(0);
    this.#remaining = 0;
    this.#discontinuities = [];
  }

  /**
   * A seek, which resets the mix: the next block begins with silence, and the new position is audible after `latency`
   * frames.
   */
  jump(latency: number): void {
    this.#discontinuities = [0, latency];
  }

  /**
   * A jump that keeps the mix running: the sound from before it stays audible for `latency` frames, without the
   * `framesAhead` frames that were mixed in advance.
   */
  jumpWithTail(latency: number, framesAhead: number): void {
    const pending = this.#discontinuities.map((step) => step - framesAhead).filter((step) => step > 0);
    this.#discontinuities = [0, ...pending, latency];
  }

  /** Processes silence while the new position is still being prepared. */
  wait(outputs: readonly Float32Array[]): void {
    this.process(outputs);
    for (let i = 0; i < this.#discontinuities.length; i++) this.#discontinuities[i] += outputs[0].length;
  }

  process(outputs: readonly Float32Array[]): void {
    const { length } = outputs[0];
    let done = 0;
    while (this.#discontinuities[0] < length) {
      const at = this.#discontinuities.shift()!;
      this.#fade(outputs, done, at);
      for (let c = 0; c < outputs.length; c++) this.#held[c] = this.#last[c];
      this.#remaining = this.#frames;
      done = at;
    }
    this.#fade(outputs, done, length);
    for (let i = 0; i < this.#discontinuities.length; i++) this.#discontinuities[i] -= length;
  }

  #fade(outputs: readonly Float32Array[], from: number, to: number): void {
    if (from === to) return;
    const end = Math.min(to, from + this.#remaining);
    for (let c = 0; c < outputs.length; c++) {
      const output = outputs[c];
      for (let i = from; i < end; i++) {
        const heldGain = fadeCurve((this.#remaining - i + from) / this.#frames, cosineCurve);
        output[i] += (this.#held[c] - output[i]) * heldGain;
      }
      this.#last[c] = output[to - 1];
    }
    this.#remaining -= end - from;
  }
}
