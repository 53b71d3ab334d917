import { cancellation } from '../core/command';
import { compileDspModule } from './dsp';
import type { MixGraph } from './mix/graph';
import { effectsOf, type PackedGraph, packGraph } from './mix/packed-graph';
import { ringingFrames } from './mix/ringing';
import { cutChunk, type SourceMap } from './mix/sources';
import type { RenderProtocol } from './threads/render-messages';
import { ThreadPool } from './threads/thread-pool';
import { transfer } from './threads/thread-protocol';

/** An array a channel. */
type Mix = Float32Array<ArrayBuffer>[];

export interface RenderOptions {
  /** Timeline frames; the graph has no end of its own. */
  start?: number;
  end: number;
  onProgress?(fraction: number): void;
  signal?: AbortSignal;
  /**
   * Takes the mix block by block, `at` frames after the start, in place of a result that holds all of it. Long mixes are
   * rendered in several places at once, so their blocks come in no order. Rendering waits for one that takes longer.
   * Arrays that it returns are filled again: fresh memory costs more than mixing.
   */
  onData?(at: number, channels: Mix): Mix | undefined | Promise<Mix | undefined>;
}

let renderers: ThreadPool<RenderProtocol> | undefined;

/** Stretches of a mix that are rendered side by side begin where blocks do. */
const blockFrames = 65_536;
/** A shorter stretch is not worth a thread. */
const leastBlocks = 16;
/** Until slow effects have settled. */
const settlingSeconds = 2;

/**
 * Renders a graph faster than it plays, with the same mixing code and effects. Gives 2 channels, or 6 of a surround
 * graph, empty when `onData` takes them. However late effects are, the mix is in time. Fails where one cannot run.
 */
export async function renderGraph(
  graph: MixGraph,
  sources: SourceMap,
  { onProgress, signal, onData, ...range }: RenderOptions,
): Promise<Mix> {
  const start = Math.round(range.start ?? 0);
  const end = Math.round(range.end);
  const packed = packGraph(graph);
  const hasEffects = effectsOf(packed).some((entry) => entry.enabled);
  const module = hasEffects ? await compileDspModule() : null;
  const runIn = hasEffects ? runInFrames(packed, start) : 0;
  // Kept at hand with the page, but not in its first script.
  const { default: RenderWorker } = await import('./threads/render-worker?worker&inline');
  if (signal?.aborted) throw cancellation();
  const processors = navigator.hardwareConcurrency || 1;
  // A thread for each processor: with one less, two of eight jobs would share a thread and take twice as long.
  const threads = (renderers ??= new ThreadPool(() => new RenderWorker(), processors));
  // Effects remember what they heard. Without them, a mix can begin anywhere.
  const starts = stretchStarts(start, end, onData && !hasEffects ? processors : 1);
  const done = starts.map(() => 0);
  const failing = new AbortController();
  const ending = AbortSignal.any(signal ? [signal, failing.signal] : [failing.signal]);
  const render = (from: number, index: number) => {
    const stretch = { start: from, end: starts[index + 1] ?? end, runIn };
    const onPart = async (part: RenderProtocol['part']) => {
      if (part.type === 'need') return cutChunks(sources, part);
      if (part.type === 'data') {
        const unused = (await onData?.(from - start + part.at, part.channels)) ?? [];
        return transfer([unused], unused);
      }
      done[index] = part.done;
      onProgress?.(done.reduce((sum, frames) => sum + frames) / (end - start));
      return undefined;
    };
    const request = { graph: packed, ...stretch, inBlocks: Boolean(onData), module };
    return threads.run(request, { signal: ending, failure: 'Rendering failed', onPart });
  };
  try {
    const [mix] = await Promise.all(starts.map(render));
    return mix;
  } catch (error) {
    failing.abort();
    throw error;
  }
}

/** How far before a mix its effects begin to listen: as long as they ring, and until the slow ones have settled. */
function runInFrames(graph: PackedGraph, start: number): number {
  const groups = graph.tracks.flatMap(({ clips }) => clips);
  const first = groups.reduce((earliest, group) => Math.min(earliest, group.start), start);
  const slowest = effectsOf(graph).reduce((most, { runIn = 0 }) => Math.max(most, runIn), 0);
  const settling = Math.max(settlingSeconds * (graph.rate ?? 48000), slowest);
  return Math.min(start - first, ringingFrames(graph) + settling);
}

/** Where the stretches begin that are rendered side by side. */
function stretchStarts(start: number, end: number, most: number): number[] {
  const frames = Math.max(leastBlocks, Math.ceil((end - start) / most / blockFrames)) * blockFrames;
  const count = Math.max(1, Math.ceil((end - start) / frames));
  return Array.from({ length: count }, (_, index) => start + index * frames);
}

function cutChunks(
  sources: SourceMap,
  { chunks, used }: Extract<RenderProtocol['part'], { type: 'need' }>,
): RenderProtocol['answer'] {
  const cut = chunks.map(
    ({ key, index }, i) => cutChunk(key, sources.get(key) ?? [], index, used[i]).channels,
  );
  return transfer(cut, cut.flat());
}
