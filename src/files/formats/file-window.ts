import { readBytes } from './bytes';

/** Bytes to read at a time. More than any caller needs at once. */
const windowBytes = 2 ** 24;

/** A read buffer for parsing a file of any length sequentially in small steps. */
export class FileWindow {
  readonly #file: Blob;
  #bytes = new Uint8Array();
  #start = 0;

  constructor(file: Blob) {
    this.#file = file;
  }

  /** Returns up to `count` bytes from `at`. Null: not buffered, use `read`. */
  peek(at: number, count: number): Uint8Array | null {
    const from = at - this.#start;
    const isBuffered = from >= 0 && Math.min(at + count, this.#file.size) <= this.#start + this.#bytes.length;
    return isBuffered ? this.#bytes.subarray(from, from + count) : null;
  }

  async read(at: number, count: number): Promise<Uint8Array> {
    const buffered = this.peek(at, count);
    if (buffered) return buffered;
    this.#start = at;
    this.#bytes = await readBytes(this.#file, at, at + Math.max(count, windowBytes));
    return this.#bytes.subarray(0, count);
  }
}
