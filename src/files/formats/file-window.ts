import { readBytes } from './bytes';

/** Read at a time, and more than any caller asks for. */
const windowBytes = 2 ** 24;

/** Reads a file that may be too long for memory from its start to its end, many short stretches a second. */
export class FileWindow {
  readonly #file: Blob;
  #bytes = new Uint8Array();
  #start = 0;

  constructor(file: Blob) {
    this.#file = file;
  }

  /** The bytes from `at` on, `count` at most, or null where they must be fetched first. */
  peek(at: number, count: number): Uint8Array | null {
    const from = at - this.#start;
    const isHere = from >= 0 && Math.min(at + count, this.#file.size) <= this.#start + this.#bytes.length;
    return isHere ? this.#bytes.subarray(from, from + count) : null;
  }

  async read(at: number, count: number): Promise<Uint8Array> {
    const here = this.peek(at, count);
    if (here) return here;
    this.#start = at;
    this.#bytes = await readBytes(this.#file, at, at + Math.max(count, windowBytes));
    return this.#bytes.subarray(0, count);
  }
}
