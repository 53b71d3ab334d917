/** Whole blocks of `SampleChannel`, and about as many samples as a thread should hand over at a time. */
export const partFrames = 2 ** 20;

/**
 * Puts pieces of sound at their places in time and gives them as parts that follow each other. What lies between the
 * pieces is silent; what comes before frame 0, or a second time, is left out.
 */
export class SampleParts {
  #channels: Float32Array<ArrayBuffer>[] = [];
  #frames = 0;
  #partStart = 0;

  /** Where the last piece ended. */
  get frames(): number {
    return this.#frames;
  }

  /** Takes a piece, and gives the parts that it has filled. */
  *add(at: number, piece: readonly Float32Array[]): Generator<Float32Array<ArrayBuffer>[]> {
    if (this.#channels.length === 0) this.#begin(piece.length);
    const end = at + piece[0].length;
    for (let from = Math.max(at, this.#frames); from < end; from = this.#frames) {
      while (from >= this.#partStart + partFrames) yield this.#nextPart();
      const to = Math.min(end, this.#partStart + partFrames);
      for (const [i, channel] of this.#channels.entries()) {
        channel.set((piece[i] ?? piece[0]).subarray(from - at, to - at), from - this.#partStart);
      }
      this.#frames = to;
    }
  }

  /** What is left. */
  finish(): Float32Array<ArrayBuffer>[] {
    return this.#channels.map((samples) => samples.slice(0, this.#frames - this.#partStart));
  }

  #begin(channels: number): void {
    this.#channels = Array.from({ length: channels }, () => new Float32Array(partFrames));
  }

  #nextPart(): Float32Array<ArrayBuffer>[] {
    const part = this.#channels;
    this.#partStart += partFrames;
    this.#begin(part.length);
    return part;
  }
}
