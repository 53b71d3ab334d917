import type { SourceChunk } from './sources';

/** A thread's cache of source chunks. */
export class SourceStore {
  readonly #sources = new Map<string, Map<number, SourceChunk['channels']>>();

  get(key: string, index: number): SourceChunk['channels'] | undefined {
    return this.#sources.get(key)?.get(index);
  }

  put({ key, index, channels }: SourceChunk): void {
    let chunks = this.#sources.get(key);
    if (!chunks) this.#sources.set(key, (chunks = new Map()));
    chunks.set(index, channels);
  }

  /** Removes one chunk or a whole source. Returns the channels of each removed chunk. */
  drop(key: string, index?: number): SourceChunk['channels'][] {
    const chunks = this.#sources.get(key);
    const dropped = index === undefined ? [...(chunks?.values() ?? [])] : [chunks?.get(index) ?? []];
    if (index !== undefined) chunks?.delete(index);
    if (index === undefined || chunks?.size === 0) this.#sources.delete(key);
    return dropped;
  }
}
