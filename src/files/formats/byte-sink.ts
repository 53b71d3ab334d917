const bufferBytes = 2 ** 22;

/**
 * Gathers the bytes of a file of any length. Each full buffer moves into a Blob, which the browser keeps on disk
 * when memory runs short, and is used again.
 */
export class ByteSink {
  #blobs: Blob[] = [];
  #buffer = new Uint8Array(bufferBytes);
  #filled = 0;
  #length = 0;

  /** All bytes pushed so far. */
  get length(): number {
    return this.#length;
  }

  /** Copies the bytes, so the caller may use its buffer again. */
  push(bytes: Uint8Array): void {
    this.#length += bytes.length;
    for (let at = 0; at < bytes.length; ) {
      const piece = bytes.subarray(at, at + this.#buffer.length - this.#filled);
      this.#buffer.set(piece, this.#filled);
      this.#filled += piece.length;
      at += piece.length;
      if (this.#filled === this.#buffer.length) this.#closeBuffer();
    }
  }

  /** Room for the next bytes, to be written in place before anything else is pushed. */
  reserve(length: number): Uint8Array<ArrayBuffer> {
    if (length > this.#buffer.length - this.#filled) this.#closeBuffer();
    if (length > this.#buffer.length) this.#buffer = new Uint8Array(length);
    const start = this.#filled;
    this.#filled += length;
    this.#length += length;
    return this.#buffer.subarray(start, this.#filled);
  }

  /** The bytes in order, as parts for a Blob. The sink is empty afterwards. */
  take(): Blob[] {
    this.#closeBuffer();
    const blobs = this.#blobs;
    this.#blobs = [];
    this.#length = 0;
    return blobs;
  }

  #closeBuffer(): void {
    if (this.#filled > 0) this.#blobs.push(new Blob([this.#buffer.subarray(0, this.#filled)]));
    this.#filled = 0;
  }
}
