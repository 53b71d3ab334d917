const bufferBytes = 2 ** 22;

/** A temporary file for the beginning of an encoded file. */
export interface TempFile {
  /** Appends bytes. False: the disk is full, and all further calls fail, too. */
  append(bytes: Uint8Array): boolean;
  /** Returns the bytes that were appended. */
  finish(): Promise<Blob>;
}

/**
 * Collects the bytes of a file of any length in a reused buffer. Full buffers are flushed to the temporary file or,
 * without one or if that is full, to blobs, which some browsers keep in memory.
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

  /** The number of bytes pushed so far. */
  get length(): number {
    return this.#length;
  }

  /** Copies the bytes, so the caller can reuse its buffer. */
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

  /** Returns all bytes as parts for a Blob. Ends the sink. */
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
