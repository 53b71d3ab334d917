const bufferBytes = 2 ** 20;
const spoolBytes = 8 * 2 ** 20;

/**
 * Gathers the bytes of a file of any length. Many small pieces become few large parts, and parts that pile
 * up move into a Blob, which the browser keeps on disk when memory runs short.
 */
export class ByteSink {
  #spooled: Blob[] = [];
  #parts: Uint8Array<ArrayBuffer>[] = [];
  #buffer = new Uint8Array(bufferBytes);
  #filled = 0;
  #unspooled = 0;
  #length = 0;

  /** All bytes pushed so far. */
  get length(): number {
    return this.#length;
  }

  /** Copies the bytes, so the caller may use its buffer again. */
  push(bytes: Uint8Array): void {
    this.#length += bytes.length;
    if (bytes.length >= bufferBytes / 2) {
      this.#closeBuffer();
      this.#addPart(bytes.slice());
      return;
    }
    if (bytes.length > bufferBytes - this.#filled) this.#closeBuffer();
    this.#buffer.set(bytes, this.#filled);
    this.#filled += bytes.length;
  }

  /** The bytes in order, as parts for a Blob. The sink is empty afterwards. */
  take(): BlobPart[] {
    this.#closeBuffer();
    const parts = [...this.#spooled, ...this.#parts];
    this.#spooled = [];
    this.#parts = [];
    this.#unspooled = 0;
    this.#length = 0;
    return parts;
  }

  #closeBuffer(): void {
    if (this.#filled === 0) return;
    this.#addPart(this.#buffer.slice(0, this.#filled));
    this.#filled = 0;
  }

  #addPart(bytes: Uint8Array<ArrayBuffer>): void {
    this.#parts.push(bytes);
    this.#unspooled += bytes.length;
    if (this.#unspooled < spoolBytes) return;
    this.#spooled.push(new Blob(this.#parts));
    this.#parts = [];
    this.#unspooled = 0;
  }
}
