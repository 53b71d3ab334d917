import { cosineCurve, fadeCurve } from '../mix/fade';

/**
 * Takes the click out of a jump that somebody makes while sound plays, such as one to another place of the ruler: the
 * step between the last sample before it and the first one behind it fades over so many frames.
 */
export class JumpBridge {
  readonly #frames: number;
  readonly #last = [0, 0];
  readonly #step = [0, 0];
  #jumps = false;
  #left = 0;

  constructor(frames: number) {
    this.#frames = frames;
  }

  /** Playback begins out of silence, with its first sample as it is. */
  begin(): void {
    this.#last.fill(0);
    this.#left = 0;
    this.#jumps = false;
  }

  /** The next block begins at another place. */
  jump(): void {
    this.#jumps = true;
  }

  process(outputs: readonly Float32Array[]): void {
    if (this.#jumps) {
      for (let c = 0; c < outputs.length; c++) this.#step[c] = this.#last[c] - outputs[c][0];
      this.#left = this.#frames;
      this.#jumps = false;
    }
    const frames = Math.min(this.#left, outputs[0].length);
    for (let c = 0; c < outputs.length; c++) {
      const output = outputs[c];
      for (let i = 0; i < frames; i++) {
        output[i] += this.#step[c] * fadeCurve((this.#left - i) / this.#frames, cosineCurve);
      }
      this.#last[c] = output[output.length - 1];
    }
    this.#left -= frames;
  }
}
