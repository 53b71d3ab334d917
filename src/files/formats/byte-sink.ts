const bufferBytes = 2 ** 22;

/** Takes the beginning of a file that is being made, such as on the disk. */
export interface TempFile {
  /** Adds to its end. False when there is no room: it takes nothing more then. */
  append(bytes: Uint8Array): boolean;
  /** What it has taken. */
  finish(): Promise<Blob>;
}

/**
 * Gathers the bytes of a file of any length. Each full buffer is used again: its bytes go to the tempFile or, where there is
 * none or that is full, into a Blob, which some browsers keep in the memory.
 */
export class ByteSink {
  readonly #tempFile: TempFile | undefined;
  #blobs: Blob[] = [];
  #buffer = new Uint8Array(bufferBytes);
  #filled = 0;
  #length = 0;

  constructor(tempFile?: TempFile) {
    this.#tempFile = tempFile;
  }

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
      if (this.#filled === this.#buffer.length) this.#flushBuffer();
    }
  }

  /** The bytes in order, as parts for a Blob. Ends the sink. */
  async finish(): Promise<Blob[]> {
    this.#flushBuffer();
    const beginning = await this.#tempFile?.finish();
    return beginning ? [beginning, ...this.#blobs] : this.#blobs;
  }

  #flushBuffer(): void {
    const bytes = this.#buffer.subarray(0, this.#filled);
    this.#filled = 0;
    if (bytes.length > 0 && !this.#tempFile?.append(bytes)) this.#blobs.push(new Blob([bytes]));
  }
}
