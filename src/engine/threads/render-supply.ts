import type { PackedTrack } from '../mix/packed-graph';
import { SourceStore } from '../mix/source-store';
import { type SourceChunk, sourceChunkFrames, visitChunks } from '../mix/sources';
import type { RenderProtocol } from './render-messages';
import type { ThreadJob } from './serve-jobs';
import { transfer } from './thread-protocol';

/**
 * How many chunks are asked for at a time, about: a busy page answers once in a while, and then there must be work until
 * it answers again.
 */
const chunksAtOnce = 8;
/** Chunks kept beyond those at hand, so that a short clip that comes again need not ask again. */
const spareChunks = 8;

type Chunk = Pick<SourceChunk, 'key' | 'index'>;

/** Arrays of chunks that have served, in this job or another one. Fresh memory costs more than mixing. */
const spare: SourceChunk['channels'][] = [];
const mostSpare = 64;

/** Supplies an offline render with source audio, which it asks for ahead of its need. */
export class RenderSupply {
  readonly store = new SourceStore();
  readonly #tracks: readonly PackedTrack[];
  readonly #page: ThreadJob<RenderProtocol>;
  /** The chunks asked for and not dropped, those used last at the end. */
  readonly #held = new Map<string, Chunk>();
  /** Those asked for that have not come yet. */
  readonly #awaited = new Map<string, Promise<void>>();
  /** Where on the timeline the chunks end that were asked for, how far ahead that reaches, and how many they are. */
  #asked = Number.NEGATIVE_INFINITY;
  #reach = sourceChunkFrames;
  #ahead = 0;

  constructor(tracks: readonly PackedTrack[], page: ThreadJob<RenderProtocol>) {
    this.#tracks = tracks;
    this.#page = page;
  }

  /** Waits for the audio between two frames. Asks for what follows in time, up to `end`. */
  async fetch(from: number, to: number, end: number): Promise<void> {
    if (this.#asked < Math.min(end, to + this.#reach / 2)) this.#lookAhead(from, to, end);
    const needed = this.#ask(from, to);
    for (const [name, chunk] of this.#held) {
      if (this.#held.size <= needed.size + this.#ahead + spareChunks) break;
      this.#held.delete(name);
      this.#drop(chunk);
    }
    for (const name of needed) await this.#awaited.get(name);
  }

  /** Keeps the arrays for the next job. */
  end(): void {
    for (const chunk of this.#held.values()) this.#drop(chunk);
  }

  /** Asks for more at a time where there is little to ask for, and for less where there is much. */
  #lookAhead(from: number, to: number, end: number): void {
    const until = Math.min(end, to + this.#reach);
    this.#ahead = this.#ask(Math.max(from, this.#asked), until).size;
    this.#asked = until;
    if (this.#ahead < chunksAtOnce / 2) {
      this.#reach = Math.min(2 * this.#reach, chunksAtOnce * sourceChunkFrames);
    } else if (this.#ahead > 2 * chunksAtOnce) {
      this.#reach = Math.max(this.#reach / 2, sourceChunkFrames);
    }
  }

  /** Names the chunks that the tracks play between two frames, and asks for those that are not held. */
  #ask(from: number, to: number): Set<string> {
    const names = new Set<string>();
    const missing = new Map<string, Chunk>();
    visitChunks(this.#tracks, from, to, (key, index) => {
      const name = `${key}#${index}`;
      names.add(name);
      if (!this.#held.delete(name)) missing.set(name, { key, index });
      this.#held.set(name, { key, index });
    });
    if (missing.size > 0) {
      const loading = this.#load([...missing.values()]);
      for (const name of missing.keys()) this.#awaited.set(name, loading);
    }
    return names;
  }

  async #load(chunks: Chunk[]): Promise<void> {
    const used = spare.splice(-chunks.length);
    const loaded = await this.#page.ask(transfer({ type: 'need', chunks, used }, used.flat()));
    chunks.forEach(({ key, index }, i) => this.store.put({ key, index, channels: loaded?.[i] ?? [] }));
  }

  #drop({ key, index }: Chunk): void {
    const used = this.store.drop(key, index);
    if (spare.length < mostSpare) spare.push(...used);
  }
}
