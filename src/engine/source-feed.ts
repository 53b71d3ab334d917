import type { FrameRange } from '../core/frame-range';
import type { PackedTrack } from './mix/packed-graph';
import {
  buffersOf,
  cutChunk,
  type SourceChunk,
  type SourceMap,
  sourceChunkFrames,
  visitChunks,
} from './mix/sources';
import type { MixerCommand } from './threads/mixer-messages';

/**
 * What goes to and fro at a time. Many tracks are done with a chunk in the same moment and need the next one, but each
 * message costs the audio thread time that sound needs.
 */
const chunksAtOnce = 8;
/** Arrays of so many chunks are kept to be filled again. */
const mostSpare = 128;

/** Keeps the mixer supplied with the source audio it is about to play, and no more than that. */
export class SourceFeed {
  readonly #post: (command: MixerCommand, transfer?: Transferable[]) => void;
  /** The chunks that the mixer holds, by source. */
  readonly #held = new Map<string, Set<number>>();
  /** What came back from the mixer. Fresh memory costs more than the copy, and holds up page and sound. */
  readonly #spare: SourceChunk['channels'][] = [];

  constructor(post: (command: MixerCommand, transfer?: Transferable[]) => void) {
    this.#post = post;
  }

  /** Sends all that tracks play within a window and that is not there yet. */
  send(tracks: readonly PackedTrack[], sources: SourceMap, { start, end }: FrameRange): void {
    visitChunks(tracks, start, end, (key, index) => {
      if (!this.#held.get(key)?.has(index)) this.#sendChunk(key, index, sources);
    });
  }

  /** Sends some of what tracks play within the windows and that is not there yet, the earliest first. */
  supply(tracks: readonly PackedTrack[], sources: SourceMap, windows: readonly FrameRange[]): void {
    const missing = new Map<string, { key: string; index: number; wait: number }>();
    for (const { start, end } of windows) {
      visitChunks(tracks, start, end, (key, index, frame) => {
        if (this.#held.get(key)?.has(index)) return;
        const name = `${key}#${index}`;
        const wait = Math.min(frame - start, missing.get(name)?.wait ?? Number.POSITIVE_INFINITY);
        missing.set(name, { key, index, wait });
      });
    }
    const inOrder = [...missing.values()].sort((a, b) => a.wait - b.wait);
    for (const { key, index } of inOrder.slice(0, chunksAtOnce)) this.#sendChunk(key, index, sources);
  }

  /** Takes back some of what tracks do not play within the windows. */
  takeBack(tracks: readonly PackedTrack[], windows: readonly FrameRange[]): void {
    const wanted = new Map([...this.#held.keys()].map((key) => [key, new Set<number>()]));
    for (const { start, end } of windows) {
      visitChunks(tracks, start, end, (key, index) => wanted.get(key)?.add(index));
    }
    let left = chunksAtOnce;
    for (const [key, held] of this.#held) {
      for (const index of held) {
        if (left === 0) return;
        if (wanted.get(key)!.has(index)) continue;
        held.delete(index);
        this.#post({ type: 'drop', key, index });
        left--;
      }
      if (held.size === 0) this.#held.delete(key);
    }
  }

  /** Takes the arrays of chunks that have served. */
  reuse(channels: SourceChunk['channels']): void {
    const whole = channels.length > 0 && channels.every(({ length }) => length === sourceChunkFrames);
    if (whole && this.#spare.length < mostSpare) this.#spare.push(channels);
  }

  #sendChunk(key: string, index: number, sources: SourceMap): void {
    const source = sources.get(key);
    if (!source) return;
    const chunk = cutChunk(key, source, index, this.#spare.pop());
    this.#post({ type: 'chunk', ...chunk }, buffersOf(chunk.channels));
    let held = this.#held.get(key);
    if (!held) this.#held.set(key, (held = new Set()));
    held.add(index);
  }
}
