import { expect, it, vi } from 'vitest';
import { loadDsp } from './dsp';
import type { ChainEntry } from './mix/chain';
import type { MixGraph } from './mix/graph';
import type { SourceMap } from './mix/sources';
import { makeChannel, makeClip, makeTrack } from './mix/test-graph';
import { applyChain, renderGraph } from './offline';

const rate = 48000;
const decibels = (gain: number) => 20 * Math.log10(gain);
const double: ChainEntry = { key: 'a', kind: 1, params: [decibels(2), decibels(2), 1], enabled: true };

const constant = (level: number, length = 50_000) => makeChannel(length, () => level);

function onePlaying(length: number): [MixGraph, SourceMap] {
  const graph = { rate, tracks: [makeTrack({ clips: [makeClip({ length })] })] };
  return [graph, new Map([['a', [constant(0.5, length)]]])];
}

it.each([1, 2, 6])('applies a chain to each of %i channels', async (count) => {
  const channels = Array.from({ length: count }, (_, c) => constant((c + 1) / 16));
  const progress: number[] = [];
  const applied = await applyChain(channels, rate, [double], {
    start: 10,
    end: 40_000,
    onProgress: (fraction) => progress.push(fraction),
  });
  expect(applied.map((samples) => samples.length)).toEqual(channels.map(() => 39_990));
  expect(applied.map((samples) => Math.round(samples[39_000] * 8 * 1000) / 1000)).toEqual(
    channels.map((_, c) => c + 1),
  );
  expect(progress).toEqual(progress.toSorted((a, b) => a - b));
  expect(progress.at(-1)).toBe(1);
});

it('keeps the output in time with the input, and its tail', async () => {
  const step = makeChannel(20_000, (frame) => (frame < 9000 ? 0 : 0.5));
  const limiter = { key: 'a', kind: 30, params: [0, 0, 5, 80, 1, 0], enabled: true };
  const { x: dsp } = await loadDsp();
  const effect = dsp.fx_new(limiter.kind, rate, 2);
  limiter.params.forEach((value, index) => dsp.fx_set(effect, index, value));
  const latency = dsp.fx_latency(effect);
  expect(latency).toBeGreaterThan(200);
  const [samples] = await applyChain([step], rate, [limiter], { latency, tail: 100 });
  expect([samples.length, samples[8999], samples[9000], samples[19_999], samples[20_000]]).toEqual([
    20_100, 0, 0.5, 0.5, 0,
  ]);
});

it('fails where an effect cannot run, and renders on', async () => {
  await expect(applyChain([constant(1)], rate, [{ ...double, kind: 9999 }])).rejects.toThrow(
    'Unknown effect kind 9999',
  );
  const [graph, sources] = onePlaying(1000);
  const [left] = await renderGraph(graph, sources, { end: 1001 });
  expect([left[999], left[1000]]).toEqual([0.5, 0]);
});

it('is cancelled before it starts and while it runs, beside others that go on', async () => {
  const [graph, sources] = onePlaying(1e9);
  const options = { end: 1e9, onData: () => {} };
  await expect(renderGraph(graph, sources, { ...options, signal: AbortSignal.abort() })).rejects.toThrow(
    'Cancelled',
  );
  const running = new AbortController();
  const cancelled = renderGraph(graph, sources, {
    ...options,
    signal: running.signal,
    onProgress: () => running.abort(),
  });
  await Promise.all([
    expect(cancelled).rejects.toThrow('Cancelled'),
    applyChain([constant(1)], rate, [double]),
  ]);
});

it('fails when its result cannot be taken', async () => {
  const [graph, sources] = onePlaying(100_000);
  const onData = vi.fn(() => {
    throw new Error('Disk full');
  });
  await expect(renderGraph(graph, sources, { end: 100_000, onData })).rejects.toThrow('Disk full');
});
