/**
 * Arrays that have come back from a thread, to be filled again: in fresh memory, a copy takes ten times as long as in
 * memory that was used before.
 */
export class UsedArrays {
  readonly #most: number;
  #arrays: Float32Array<ArrayBuffer>[] = [];

  /** Keeps up to `most` arrays. */
  constructor(most: number) {
    this.#most = most;
  }

  /** An array of that length. It holds whatever it held, so all of it has to be written. */
  take(length: number): Float32Array<ArrayBuffer> {
    const index = this.#arrays.findIndex((array) => array.length === length);
    return index < 0 ? new Float32Array(length) : this.#arrays.splice(index, 1)[0];
  }

  put(...arrays: Float32Array<ArrayBuffer>[]): void {
    this.#arrays = [...arrays, ...this.#arrays].slice(0, this.#most);
  }
}
