/** The largest FFT size of the spectrum analyzers. */
const tapFrames = 16384;

/** A ring buffer of the last frames that were played, for analyzers. */
export class OutputTapBuffer {
  readonly #left = new Float32Array(tapFrames);
  readonly #right = new Float32Array(tapFrames);
  #next = 0;

  push(left: Float32Array, right: Float32Array): void {
    for (let i = 0; i < left.length; i++) {
      this.#left[this.#next] = left[i];
      this.#right[this.#next] = right[i];
      this.#next = (this.#next + 1) % tapFrames;
    }
  }

  clear(): void {
    this.#left.fill(0);
    this.#right.fill(0);
  }

  /** Returns copies of both sides, the oldest frame first. */
  read(): { L: Float32Array<ArrayBuffer>; R: Float32Array<ArrayBuffer> } {
    return { L: this.#unroll(this.#left), R: this.#unroll(this.#right) };
  }

  #unroll(ring: Float32Array): Float32Array<ArrayBuffer> {
    const samples = new Float32Array(tapFrames);
    samples.set(ring.subarray(this.#next));
    samples.set(ring.subarray(0, this.#next), tapFrames - this.#next);
    return samples;
  }
}
