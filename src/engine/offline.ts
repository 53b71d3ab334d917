import { cancellation } from '../core/command';
import { compileDspModule } from './dsp';
import type { MixGraph } from './mix/graph';
import { effectsOf, type PackedGraph, packGraph } from './mix/packed-graph';
import { copyChunk, type SourceMap } from './mix/sources';
import { tailFrames } from './mix/tail-length';
import type { RenderProtocol } from './threads/render-messages';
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
   * Receives the mix in blocks, `at` frames after the start. The result is empty then. Long mixes are rendered in
   * parallel, so the blocks come in no order. Rendering waits for slow handlers. Returned arrays are reused, since
   * allocating costs more than mixing.
   */
  onData?(at: number, channels: Mix): Mix | undefined | Promise<Mix | undefined>;
}

/** Parts that are rendered in parallel begin at multiples of this. */
const blockFrames = 65_536;
/** The shortest part that is worth a thread. */
const minPartBlocks = 16;
/** The time until slow effects have settled. */
const settlingSeconds = 2;

/**
 * Renders a graph offline, with the same mixing code and effects as playback. Returns 2 channels, or 6 for surround,
 * which are empty if `onData` is given. The latency of effects is compensated. Rejects if one cannot run.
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
  const preRoll = hasEffects ? preRollFrames(packed, start) : 0;
  const { renderThreads: threads } = await import('./threads/render-threads');
  if (signal?.aborted) throw cancellation();
  const processors = navigator.hardwareConcurrency || 1;
  // Effects have state. Without them, rendering can begin anywhere.
  const starts = partStarts(start, end, onData && !hasEffects ? processors : 1);
  const done = starts.map(() => 0);
  const failed = new AbortController();
  const anySignal = AbortSignal.any(signal ? [signal, failed.signal] : [failed.signal]);
  const render = (from: number, index: number) => {
    const span = { start: from, end: starts[index + 1] ?? end, preRoll };
    const onPart = async (part: RenderProtocol['part']) => {
      if (part.type === 'need') return copyChunks(sources, part);
      if (part.type === 'data') {
        const unused = (await onData?.(from - start + part.at, part.channels)) ?? [];
        return transfer([unused], unused);
      }
      done[index] = part.done;
      onProgress?.(done.reduce((sum, frames) => sum + frames) / (end - start));
      return undefined;
    };
    const request = { graph: packed, ...span, inBlocks: Boolean(onData), module };
    return threads.run(request, { signal: anySignal, failure: 'Rendering failed', onPart });
  };
  try {
    const [mix] = await Promise.all(starts.map(render));
    return mix;
  } catch (error) {
    failed.abort();
    throw error;
  }
}

/** The pre-roll of a mix in frames: the tail of its effects, and the time until slow ones have settled. */
function preRollFrames(graph: PackedGraph, start: number): number {
  const groups = graph.tracks.flatMap(({ clips }) => clips);
  const first = groups.reduce((earliest, group) => Math.min(earliest, group.start), start);
  const maxPreRoll = effectsOf(graph).reduce((max, { preRoll = 0 }) => Math.max(max, preRoll), 0);
  const settling = Math.max(settlingSeconds * (graph.rate ?? 48000), maxPreRoll);
  return Math.min(start - first, tailFrames(graph) + settling);
}

/** The first frame of each part that is rendered in parallel. */
function partStarts(start: number, end: number, maxParts: number): number[] {
  const frames = Math.max(minPartBlocks, Math.ceil((end - start) / maxParts / blockFrames)) * blockFrames;
  const count = Math.max(1, Math.ceil((end - start) / frames));
  return Array.from({ length: count }, (_, index) => start + index * frames);
}

function copyChunks(
  sources: SourceMap,
  { chunks, used }: Extract<RenderProtocol['part'], { type: 'need' }>,
): RenderProtocol['answer'] {
  const copied = chunks.map(
    ({ key, index }, i) => copyChunk(key, sources.get(key) ?? [], index, used[i]).channels,
  );
  return transfer(copied, copied.flat());
}
