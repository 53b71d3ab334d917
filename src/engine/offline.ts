import { cancellation } from '../core/command';
import { compileDspModule } from './dsp';
import type { ChainEntry } from './mix/chain';
import { effectsOf } from './mix/effect-data';
import type { MixGraph } from './mix/graph';
import { cutChunk, type SourceChannel, type SourceMap, sourceKey } from './mix/sources';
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

export interface ChainOptions {
  start?: number;
  end?: number;
  /** Frames that the chain rings on after the input. */
  tail?: number;
  /** Frames by which the chain delays its output; the result is in time with the input again. */
  latency?: number;
  onProgress?(fraction: number): void;
  signal?: AbortSignal;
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

/**
 * Runs audio through a chain of effects. Gives one channel for each that comes in: the first two go through the
 * chain as its left and right, every other one by itself.
 */
export async function applyChain(
  channels: readonly SourceChannel[],
  rate: number,
  chain: ChainEntry[],
  options: ChainOptions = {},
): Promise<Float32Array<ArrayBuffer>[]> {
  const signals = [channels.slice(0, 2), ...channels.slice(2).map((channel) => [channel])];
  const rendered: Float32Array<ArrayBuffer>[] = [];
  for (const [index, signal] of signals.entries()) {
    const onProgress = (fraction: number) => options.onProgress?.((index + fraction) / signals.length);
    rendered.push(...(await applyToSignal(signal, rate, chain, { ...options, onProgress })));
  }
  return rendered;
}

async function applyToSignal(
  channels: readonly SourceChannel[],
  rate: number,
  chain: ChainEntry[],
  { start = 0, end = channels[0].length, tail = 0, latency = 0, onProgress, signal }: ChainOptions,
): Promise<Float32Array<ArrayBuffer>[]> {
  const source = sourceKey(channels);
  const length = end - start;
  const clip = { id: 'c', source, channels: channels.length, start: 0, offset: start, length };
  const graph: MixGraph = {
    rate,
    tracks: [{ id: 'fx', gain: 1, pan: 0, clips: [{ ...clip, gain: 1, fadeIn: 0, fadeOut: 0 }], fx: chain }],
  };
  const outputs = await renderGraph(graph, new Map([[source, channels]]), {
    end: length + tail + latency,
    onProgress,
    signal,
  });
  const [left, right] = latency > 0 ? outputs.map((output) => output.slice(latency)) : outputs;
  return channels.length === 1 ? [left.map((sample, i) => (sample + right[i]) / 2)] : [left, right];
}
