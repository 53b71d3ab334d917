import { expect, test } from 'vitest';
import { pinkNoise, sine } from '../../../dsp/effects/test-effect';
import { SampleChannel } from '../../audio/samples';
import type { ChainEntry } from '../../engine/mix/chain';
import { EffectChain } from '../../engine/mix/effect-chain';
import { EffectHost } from '../../engine/mix/effect-host';
import { echo } from '../catalogue/echo';
import { noiseReduction } from '../catalogue/noise-reduction';
import { makeChainEntry } from '../chain-entry';
import { measureNoisePrint } from '../noise-print';
import { dsp, makeRange, runOver } from '../test-range';
import { renderChain } from './render-chain';

const half = 20 * Math.log10(0.5);
const quieter: ChainEntry = { key: 'a', kind: 1, params: [half, half, 1], enabled: true };
const plain = { type: 'chain' as const, chain: { fx: [quieter] }, tail: 0 };

test.each([1, 2, 6])('processes each of %i channels separately', async (count) => {
  const channels = Array.from({ length: count }, (_, c) => sine(300 + 100 * c, -6, 1000));
  const range = makeRange(channels);
  await renderChain(range, plain);
  for (const [c, samples] of range.output().entries()) {
    expect(samples.every((sample, i) => Math.abs(sample - channels[c][i] / 2) < 1e-6)).toBe(true);
  }
  expect(range.progress.at(-1)).toBe(1);
});

test('compensates latency, and appends the tail', async () => {
  const limiter = { key: 'a', kind: 30, params: [0, 0, 5, 80, 1, 0], enabled: true };
  const step = Float32Array.from({ length: 5000 }, (_, i) => (i < 900 ? 0 : 0.5));
  const range = makeRange([step]);
  await renderChain(range, { ...plain, chain: { fx: [limiter] }, tail: 100 });
  const [samples] = range.output();
  expect([samples.length, samples[899], samples[900], samples[4999], samples[5000]]).toEqual([
    5100, 0, 0.5, 0.5, 0,
  ]);
});

test('the pre-roll leaves no echo in the range', async () => {
  const words = Float32Array.from({ length: 40_000 }, (_, i) => (i < 10_000 ? 0.5 : 0));
  const peakAfter = async (preRoll: number, count: number, channels: number) => {
    const range = makeRange(new Array<Float32Array>(count).fill(words));
    const echoing = { ...makeChainEntry(echo, {}), tail: 48_000 };
    const fx = [{ ...quieter, channels }, echoing];
    await renderChain(range, { type: 'chain', chain: { fx }, preRoll, tail: 0 });
    return Math.max(...range.output()[0].subarray(10_001));
  };
  for (const [count, channels] of [
    [1, 2],
    [6, 2],
    [6, 6],
  ]) {
    expect(await peakAfter(0, count, channels)).toBeGreaterThan(0.01);
    expect(await peakAfter(10_000, count, channels)).toBe(0);
  }
});

test('has a steady level after a pre-roll, also with a limiter before an echo', async () => {
  const limiter = { key: 'a', kind: 30, params: [0, 0, 5, 80, 1, 0], enabled: true };
  const echoing = { ...makeChainEntry(echo, {}), tail: 48_000 };
  const range = makeRange([new Float32Array(20_000).fill(0.25)]);
  await renderChain(range, { type: 'chain', chain: { fx: [limiter, echoing] }, preRoll: 10_000, tail: 0 });
  const [samples] = range.output();
  expect(samples[10_200]).toBeCloseTo(samples[18_000]);
});

test('matches live playback, including latency, mixes and routes', async () => {
  const limiter: ChainEntry = { key: 'a', kind: 30, params: [-9, 0, 5, 80, 1, 0], enabled: true, mix: 0.6 };
  const route = { in: [1, 0], out: [0, 1] } satisfies ChainEntry['route'];
  const compressor: ChainEntry = { key: 'b', kind: 31, params: [-20, 4, 1, 30], enabled: true, route };
  const chain = { fx: [limiter, compressor, quieter], fxMix: 0.7, fxWet: 2 };
  const length = 6000;
  const channels = [300, 410].map((frequency) => sine(frequency, -3, length));
  const range = makeRange(channels);
  await renderChain(range, { ...plain, chain });

  const host = new EffectHost(range.dsp.x, 48000);
  const live = new EffectChain(host, 2);
  live.set(chain);
  const output = channels.map(() => new Float64Array(length + live.latency));
  for (let at = 0; at < output[0].length; at += 128) {
    const block = channels.map((samples) =>
      Float64Array.from({ length: 128 }, (_, i) => samples[at + i] ?? 0),
    );
    live.process(block, 128);
    block.forEach((samples, c) => {
      output[c].set(samples.subarray(0, output[c].length - at), at);
    });
  }
  for (const [c, samples] of range.output().entries()) {
    expect(samples).toEqual(Float32Array.from(output[c].subarray(live.latency)));
  }
});

test('reduces the noise of six channels by separate prints, like Noise Reduction itself', async () => {
  const noise = pinkNoise(30_000);
  const channels = [1, 2, 4, 8, 16, 32].map((share) => noise.map((sample) => sample / share));
  const sampleChannels = channels.map((samples) => SampleChannel.fromSamples(samples));
  const doc = { sampleRate: 48000, noisePrint: await measureNoisePrint(dsp, sampleChannels, 48000) };
  const range = makeRange(channels);
  await renderChain(range, {
    ...plain,
    chain: { fx: [makeChainEntry(noiseReduction, {}, { doc, channels: 6 })] },
  });
  expect(range.output()).toEqual((await runOver(noiseReduction, channels, {}, { doc })).channels);
});

test('runs surround and stereo effects of a chain in order', async () => {
  const limiter: ChainEntry = {
    key: 'a',
    kind: 30,
    params: [-12, 0, 5, 80, 1, 0],
    enabled: true,
    channels: 6,
  };
  const louder: ChainEntry = { key: 'b', kind: 1, params: [12, 12, 1], enabled: true };
  const range = makeRange(Array.from({ length: 6 }, (_, c) => sine(300 + 100 * c, -3, 9000)));
  await renderChain(range, { ...plain, chain: { fx: [limiter, louder, { ...limiter, key: 'c' }] } });
  for (const samples of range.output()) expect(20 * Math.log10(Math.max(...samples))).toBeCloseTo(-12, 1);
});

test('skips channels that are not selected', async () => {
  const channels = [1, 2, 3].map((level) => new Float32Array(10).fill(level / 4));
  const range = makeRange(channels, { selected: [false, true, false] });
  await renderChain(range, plain);
  expect(range.output()[1][0]).toBeCloseTo(0.25);
  expect(range.output()[2]).toHaveLength(0);
});

test('throws if an effect cannot run', async () => {
  const range = makeRange([new Float32Array(10)]);
  const chain = { fx: [{ ...quieter, kind: 9999 }] };
  await expect(renderChain(range, { ...plain, chain })).rejects.toThrow('Unknown effect kind 9999');
});
