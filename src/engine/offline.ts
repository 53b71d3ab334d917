import { cancellation } from '../core/command';
import { compileDspModule } from './dsp';
import { effectsOf } from './mix/effect-data';
import type { MixGraph } from './mix/graph';
import { cutChunk, type SourceMap } from './mix/sources';
import type { RenderProtocol } from './threads/render-messages';
import { Thread } from './threads/thread';
import { transfer } from './threads/thread-protocol';

export interface RenderOptions {
  /** Timeline frames; the graph has no end of its own. */
  start?: number;
  end: number;
  onProgress?(fraction: number): void;
  signal?: AbortSignal;
  /** Takes the mix block by block, `at` frames after the start, in place of a result that holds all of it. */
  onData?(at: number, channels: Float32Array<ArrayBuffer>[]): void;
}

const renderer = new Thread<RenderProtocol>(
  () => new Worker(new URL('./threads/render-worker.ts', import.meta.url), { type: 'module' }),
);

/**
 * Renders a graph faster than it plays, with the same mixing code and effects. Gives 2 channels, or 6 of a
 * surround graph; nothing when `onData` takes them. Fails where an effect cannot run.
 */
export async function renderGraph(
  graph: MixGraph,
  sources: SourceMap,
  { onProgress, signal, onData, ...range }: RenderOptions,
): Promise<Float32Array<ArrayBuffer>[]> {
  const start = Math.round(range.start ?? 0);
  const end = Math.round(range.end);
  const module = effectsOf(graph).some((entry) => entry.enabled) ? await compileDspModule() : null;
  if (signal?.aborted) throw cancellation();
  const outputs = Array.from(
    { length: onData ? 0 : graph.surround ? 6 : 2 },
    () => new Float32Array(end - start),
  );
  const take = (at: number, channels: Float32Array<ArrayBuffer>[]) => {
    if (onData) return void onData(at, channels);
    outputs.forEach((output, c) => output.set(channels[c], at));
    return transfer(channels, channels);
  };
  const supply = (key: string, index: number, used?: Float32Array<ArrayBuffer>[]) => {
    const { channels } = cutChunk(key, sources.get(key) ?? [], index, used);
    return transfer(channels, channels);
  };
  const request = { graph, start, end, module };
  await renderer.run(request, {
    signal,
    failure: 'Rendering failed',
    onPart(part) {
      if (part.type === 'need') return supply(part.key, part.index, part.used);
      if (part.type === 'data') return take(part.at, part.channels);
      onProgress?.(part.done / part.total);
    },
  });
  return outputs;
}
