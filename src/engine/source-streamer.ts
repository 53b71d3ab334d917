import type { FrameRange } from '../core/frame-range';
import type { PackedGraph } from './mix/packed-graph';
import {
  buffersOf,
  copyChunk,
  type SourceChunk,
  type SourceMap,
  sourceChunkFrames,
  visitChunks,
} from './mix/sources';
import type { MixerCommand } from './threads/mixer-messages';

/**
 * The number of chunks that are sent or dropped at a time. Many tracks need their next chunk at the same moment, but
 * each message costs the audio thread time.
 */
const chunksPerCall = 8;
/** The number of chunks whose arrays are kept for reuse. */
const maxPooledChunks = 128;

/** Streams source audio to the mixer: sends the chunks that it is about to play, and drops the others. */
export class SourceStreamer {
  readonly #post: (command: MixerCommand, transfer?: Transferable[]) => void;
  /** The chunks that the mixer holds, by source. */
  readonly #sent = new Map<string, Set<number>>();
  /** The arrays of dropped chunks. Allocating costs more than copying, and blocks the page and the audio thread. */
  readonly #pool: SourceChunk['channels'][] = [];

  constructor(post: (command: MixerCommand, transfer?: Transferable[]) => void) {
    this.#post = post;
  }

  /** Sends all missing chunks that are played within a window. */
  send(graph: PackedGraph, sources: SourceMap, { start, end }: FrameRange): void {
    visitChunks(graph, start, end, (key, index) => {
      if (!this.#sent.get(key)?.has(index)) this.#sendChunk(key, index, sources);
    });
  }

  /** Sends some missing chunks that are played within the windows, the most urgent first. */
  stream(graph: PackedGraph, sources: SourceMap, windows: readonly FrameRange[]): void {
    const missing = new Map<string, { key: string; index: number; framesUntilNeeded: number }>();
    for (const { start, end } of windows) {
      visitChunks(graph, start, end, (key, index, frame) => {
        if (this.#sent.get(key)?.has(index)) return;
        const name = `${key}#${index}`;
        const framesUntilNeeded = Math.min(
          frame - start,
          missing.get(name)?.framesUntilNeeded ?? Number.POSITIVE_INFINITY,
        );
        missing.set(name, { key, index, framesUntilNeeded });
      });
    }
    const inOrder = [...missing.values()].sort((a, b) => a.framesUntilNeeded - b.framesUntilNeeded);
    for (const { key, index } of inOrder.slice(0, chunksPerCall)) this.#sendChunk(key, index, sources);
  }

  /** Drops some chunks that are not played within the windows. */
  evict(graph: PackedGraph, windows: readonly FrameRange[]): void {
    const needed = new Map([...this.#sent.keys()].map((key) => [key, new Set<number>()]));
    for (const { start, end } of windows) {
      visitChunks(graph, start, end, (key, index) => needed.get(key)?.add(index));
    }
    let left = chunksPerCall;
    for (const [key, sent] of this.#sent) {
      for (const index of sent) {
        if (left === 0) return;
        if (needed.get(key)!.has(index)) continue;
        sent.delete(index);
        this.#post({ type: 'drop', key, index });
        left--;
      }
      if (sent.size === 0) this.#sent.delete(key);
    }
  }

  /** Returns the arrays of a dropped chunk to the pool. */
  reuse(channels: SourceChunk['channels']): void {
    const isFullLength = channels.length > 0 && channels.every(({ length }) => length === sourceChunkFrames);
    if (isFullLength && this.#pool.length < maxPooledChunks) this.#pool.push(channels);
  }

  #sendChunk(key: string, index: number, sources: SourceMap): void {
    const source = sources.get(key);
    if (!source) return;
    const chunk = copyChunk(key, source, index, this.#pool.pop());
    this.#post({ type: 'chunk', ...chunk }, buffersOf(chunk.channels));
    let sent = this.#sent.get(key);
    if (!sent) this.#sent.set(key, (sent = new Set()));
    sent.add(index);
  }
}
