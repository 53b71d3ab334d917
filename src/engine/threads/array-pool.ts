/**
 * A pool of arrays that threads have returned, for reuse: copying to fresh memory takes ten times as long as to memory
 * that was used before.
 */
export class ArrayPool {
  readonly #maxArrays: number;
  #arrays: Float32Array<ArrayBuffer>[] = [];

  /** Keeps up to `maxArrays` arrays. */
  constructor(maxArrays: number) {
    this.#maxArrays = maxArrays;
  }

  /** Returns an array of a given length. Its contents are undefined. */
  take(length: number): Float32Array<ArrayBuffer> {
    const index = this.#arrays.findIndex((array) => array.length === length);
    return index < 0 ? new Float32Array(length) : this.#arrays.splice(index, 1)[0];
  }

  put(...arrays: Float32Array<ArrayBuffer>[]): void {
    this.#arrays = [...arrays, ...this.#arrays].slice(0, this.#maxArrays);
  }
}
