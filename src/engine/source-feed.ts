import type { MixGraph } from './mix/graph';
import type { FrameRange } from './mix/play-path';
import { cutChunk, type SourceMap, visitChunks } from './mix/sources';
import type { MixerCommand } from './threads/mixer-messages';

/** Keeps the mixer supplied with the source audio it is about to play, and no more than that. */
export class SourceFeed {
  readonly #post: (command: MixerCommand, transfer?: Transferable[]) => void;
  /** The chunks that the mixer holds, by source. */
  readonly #held = new Map<string, Set<number>>();

  constructor(post: (command: MixerCommand, transfer?: Transferable[]) => void) {
    this.#post = post;
  }

  /** Sends what the graph plays within a window and is not there yet. */
  send(graph: MixGraph, sources: SourceMap, { start, end }: FrameRange): void {
    visitChunks(graph, start, end, (key, index) => this.#sendChunk(key, index, sources));
  }

  /** Sends what the graph plays within the windows, and takes back all else. */
  supply(graph: MixGraph, sources: SourceMap, windows: readonly FrameRange[]): void {
    const wanted = new Map<string, Set<number>>();
    for (const { start, end } of windows) {
      visitChunks(graph, start, end, (key, index) => {
        this.#sendChunk(key, index, sources);
        let indices = wanted.get(key);
        if (!indices) wanted.set(key, (indices = new Set()));
        indices.add(index);
      });
    }
    for (const [key, held] of this.#held) {
      for (const index of held) {
        if (wanted.get(key)?.has(index)) continue;
        held.delete(index);
        this.#post({ type: 'drop', key, index });
      }
    }
  }

  /** Takes back the audio of sources that are no longer there. */
  keepOnly(sources: SourceMap): void {
    for (const key of this.#held.keys()) {
      if (sources.has(key)) continue;
      this.#held.delete(key);
      this.#post({ type: 'drop', key });
    }
  }

  #sendChunk(key: string, index: number, sources: SourceMap): void {
    const source = sources.get(key);
    if (!source || this.#held.get(key)?.has(index)) return;
    const chunk = cutChunk(key, source, index);
    this.#post(
      { type: 'chunk', ...chunk },
      chunk.channels.map((samples) => samples.buffer),
    );
    let held = this.#held.get(key);
    if (!held) this.#held.set(key, (held = new Set()));
    held.add(index);
  }
}
