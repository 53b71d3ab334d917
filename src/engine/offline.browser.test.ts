import { expect, test, vi } from 'vitest';
import type { ChainEntry } from './mix/chain';
import type { MixGraph } from './mix/graph';
import type { SourceMap } from './mix/sources';
import { makeChannel, makeClip, makeTrack } from './mix/test-graph';
import { renderGraph } from './offline';

const rate = 48000;

const constant = (level: number, length = 50_000) => makeChannel(length, () => level);

function constantGraph(length: number): [MixGraph, SourceMap] {
  const graph = { rate, tracks: [makeTrack({ clips: [makeClip({ length })] })] };
  return [graph, new Map([['a', [constant(0.5, length)]]])];
}

test('compensates the latency of effects', async () => {
  const step = makeChannel(20_000, (frame) => (frame < 9000 ? 0 : 0.5));
  const limiter = { key: 'a', kind: 30, params: [0, 0, 5, 80, 1, 0], enabled: true };
  const graph = { rate, tracks: [makeTrack({ clips: [makeClip({ length: 20_000 })], fx: [limiter] })] };
  const [samples] = await renderGraph(graph, new Map([['a', [step]]]), { start: 100, end: 20_100 });
  expect([samples[8899], samples[8900], samples[19_899], samples[19_900]]).toEqual([0, 0.5, 0.5, 0]);
});

test('begins with the tail of earlier audio', async () => {
  const [graph, sources] = constantGraph(20_000);
  const delay = { key: 'a', kind: 60, params: [50, 100, 0, 50, 100, 0], enabled: true, tail: 2400 };
  const delayed = { ...graph, master: { fx: [delay] } };
  const [samples] = await renderGraph(delayed, sources, { start: 19_000, end: 23_000 });
  expect([samples[0], samples[3399], samples[3400]]).toEqual([0.5, 0.5, 0]);
});

test('rejects if an effect cannot run, and renders the next graph', async () => {
  const [graph, sources] = constantGraph(1000);
  const unknown: ChainEntry = { key: 'a', kind: 9999, params: [], enabled: true };
  const broken = { ...graph, master: { fx: [unknown] } };
  await expect(renderGraph(broken, sources, { end: 1 })).rejects.toThrow('Unknown effect kind 9999');
  const [left] = await renderGraph(graph, sources, { end: 1001 });
  expect([left[999], left[1000]]).toEqual([0.5, 0]);
});

test('can be cancelled before and during rendering, without affecting other renders', async () => {
  const [graph, sources] = constantGraph(1e9);
  const options = { end: 1e9, onData: () => undefined };
  await expect(renderGraph(graph, sources, { ...options, signal: AbortSignal.abort() })).rejects.toThrow(
    'Cancelled',
  );
  const running = new AbortController();
  const cancelled = renderGraph(graph, sources, {
    ...options,
    signal: running.signal,
    onProgress: () => running.abort(),
  });
  const [other, otherSources] = constantGraph(1000);
  await Promise.all([
    expect(cancelled).rejects.toThrow('Cancelled'),
    renderGraph(other, otherSources, { end: 1000 }),
  ]);
});

test('rejects if the handler of its result throws', async () => {
  const [graph, sources] = constantGraph(100_000);
  const onData = vi.fn(() => {
    throw new Error('Disk full');
  });
  await expect(renderGraph(graph, sources, { end: 100_000, onData })).rejects.toThrow('Disk full');
});

test('rendering in parallel gives the same samples', async () => {
  const length = 1_500_000;
  const noise = makeChannel(length, (frame) => Math.sin(frame * frame));
  const clip = makeClip({ start: 777, length, fadeIn: 1_200_000 });
  const volumeEnv = [
    { t: 0, v: 0.2 },
    { t: 1_100_001, v: 1.5 },
  ];
  const graph = { rate, tracks: [makeTrack({ clips: [clip], volumeEnv, pan: 0.3 })] };
  const sources: SourceMap = new Map([['a', [noise]]]);
  const range = { start: 555, end: length };
  const [expected] = await renderGraph(graph, sources, range);
  const [mixed, offsets] = [new Float32Array(length - 555), new Set<number>()];
  await renderGraph(graph, sources, {
    ...range,
    onData(at, [left]) {
      mixed.set(left, at);
      offsets.add(at);
      return undefined;
    },
  });
  expect(offsets.size).toBe(Math.ceil(mixed.length / 65_536));
  expect(mixed.findIndex((sample, frame) => sample !== expected[frame])).toBe(-1);
});
