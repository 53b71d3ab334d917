import type { PackedGraph } from '../mix/packed-graph';
import { SourceStore } from '../mix/source-store';
import { type SourceChunk, sourceChunkFrames, visitChunks } from '../mix/sources';
import type { RenderProtocol } from './render-messages';
import type { ThreadJob } from './serve-jobs';
import { transfer } from './thread-protocol';

/**
 * The approximate number of chunks per request. A busy page answers rarely, and there must be enough to render until
 * then.
 */
const chunksPerRequest = 8;
/** Chunks that stay cached after use, for short clips that repeat. */
const maxUnusedChunks = 8;

type Chunk = Pick<SourceChunk, 'key' | 'index'>;

/** The arrays of dropped chunks, for reuse by all jobs. Allocating costs more than mixing. */
const arrayPool: SourceChunk['channels'][] = [];
const maxPooledChunks = 64;

/** Prefetches source audio for an offline render. */
export class SourcePrefetcher {
  readonly store = new SourceStore();
  readonly #graph: PackedGraph;
  readonly #page: ThreadJob<RenderProtocol>;
  /** The requested chunks, least recently used first. */
  readonly #cached = new Map<string, Chunk>();
  /** The request that loads each chunk. */
  readonly #requests = new Map<string, Promise<void>>();
  /**
   * The end of the prefetched range on the timeline, the frames to prefetch at a time, and the number of chunks in the
   * latest range.
   */
  #prefetchedTo = Number.NEGATIVE_INFINITY;
  #prefetchFrames = sourceChunkFrames;
  #prefetchedChunks = 0;

  constructor(graph: PackedGraph, page: ThreadJob<RenderProtocol>) {
    this.#graph = graph;
    this.#page = page;
  }

  /** Waits for the audio between two frames, and prefetches what follows, up to `end`. */
  async fetch(from: number, to: number, end: number): Promise<void> {
    if (this.#prefetchedTo < Math.min(end, to + this.#prefetchFrames / 2)) this.#prefetch(from, to, end);
    const needed = this.#request(from, to);
    for (const [name, chunk] of this.#cached) {
      if (this.#cached.size <= needed.size + this.#prefetchedChunks + maxUnusedChunks) break;
      this.#cached.delete(name);
      this.#drop(chunk);
    }
    for (const name of needed) await this.#requests.get(name);
  }

  /** Returns all arrays for reuse by the next job. */
  free(): void {
    for (const chunk of this.#cached.values()) this.#drop(chunk);
  }

  /** Prefetches the next range. Ranges with few chunks get longer, those with many get shorter. */
  #prefetch(from: number, to: number, end: number): void {
    const until = Math.min(end, to + this.#prefetchFrames);
    this.#prefetchedChunks = this.#request(Math.max(from, this.#prefetchedTo), until).size;
    this.#prefetchedTo = until;
    if (this.#prefetchedChunks < chunksPerRequest / 2) {
      this.#prefetchFrames = Math.min(2 * this.#prefetchFrames, chunksPerRequest * sourceChunkFrames);
    } else if (this.#prefetchedChunks > 2 * chunksPerRequest) {
      this.#prefetchFrames = Math.max(this.#prefetchFrames / 2, sourceChunkFrames);
    }
  }

  /** Requests the missing chunks between two frames. Returns the names of all chunks there. */
  #request(from: number, to: number): Set<string> {
    const names = new Set<string>();
    const missing = new Map<string, Chunk>();
    visitChunks(this.#graph, from, to, (key, index) => {
      const name = `${key}#${index}`;
      names.add(name);
      if (!this.#cached.delete(name)) missing.set(name, { key, index });
      this.#cached.set(name, { key, index });
    });
    if (missing.size > 0) {
      const loading = this.#load([...missing.values()]);
      for (const name of missing.keys()) this.#requests.set(name, loading);
    }
    return names;
  }

  async #load(chunks: Chunk[]): Promise<void> {
    const used = arrayPool.splice(-chunks.length);
    const loaded = await this.#page.ask(transfer({ type: 'need', chunks, used }, used.flat()));
    chunks.forEach(({ key, index }, i) => this.store.put({ key, index, channels: loaded?.[i] ?? [] }));
  }

  #drop({ key, index }: Chunk): void {
    const used = this.store.drop(key, index);
    if (arrayPool.length < maxPooledChunks) arrayPool.push(...used);
  }
}
