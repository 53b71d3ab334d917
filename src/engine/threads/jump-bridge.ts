import { cosineCurve, fadeCurve } from '../mix/fade';

/**
 * Takes the click out of a jump that somebody makes while sound plays, such as one to another place of the ruler: the last
 * sample before it fades over to what follows in so many frames.
 */
export class JumpBridge {
  readonly #frames: number;
  readonly #last = [0, 0];
  /** What is faded over from. */
  readonly #held = [0, 0];
  #left = 0;
  /** In how many frames the sound has a step, the next one first. */
  #steps: number[] = [];

  constructor(frames: number) {
    this.#frames = frames;
  }

  /** Playback begins out of silence, with its first sample as it is. */
  begin(): void {
    this.#last.fill(0);
    this.#left = 0;
    this.#steps = [];
  }

  /**
   * The next block begins at another place, and nothing from before it is heard any more. What is there comes `late` frames
   * behind, after silence.
   */
  jump(late: number): void {
    this.#steps = [0, late];
  }

  /**
   * The same where effects hold sound back for `late` frames. That is heard first, but for the `ahead` frames that had
   * been mixed and are left out.
   */
  jumpLate(late: number, ahead: number): void {
    const coming = this.#steps.map((step) => step - ahead).filter((step) => step > 0);
    this.#steps = [0, ...coming, late];
  }

  process(outputs: readonly Float32Array[]): void {
    const { length } = outputs[0];
    let done = 0;
    while (this.#steps[0] < length) {
      const at = this.#steps.shift()!;
      this.#fade(outputs, done, at);
      for (let c = 0; c < outputs.length; c++) this.#held[c] = this.#last[c];
      this.#left = this.#frames;
      done = at;
    }
    this.#fade(outputs, done, length);
    for (let i = 0; i < this.#steps.length; i++) this.#steps[i] -= length;
  }

  #fade(outputs: readonly Float32Array[], from: number, to: number): void {
    if (from === to) return;
    const end = Math.min(to, from + this.#left);
    for (let c = 0; c < outputs.length; c++) {
      const output = outputs[c];
      for (let i = from; i < end; i++) {
        const share = fadeCurve((this.#left - i + from) / this.#frames, cosineCurve);
        output[i] += (this.#held[c] - output[i]) * share;
      }
      this.#last[c] = output[to - 1];
    }
    this.#left -= end - from;
  }
}
