import { expect, it } from 'vitest';
import { sine } from '../../../dsp/effects/test-effect';
import type { ChainEntry } from '../../engine/mix/chain';
import { makeRange } from '../test-range';
import { renderChain } from './render-chain';

const half = 20 * Math.log10(0.5);
const quieter: ChainEntry = { key: 'a', kind: 1, params: [half, half, 1], enabled: true };
const plain = { type: 'chain' as const, chain: { fx: [quieter] }, tail: 0 };

it.each([1, 2, 6])('keeps each of %i channels apart', async (count) => {
  const channels = Array.from({ length: count }, (_, c) => sine(300 + 100 * c, -6, 1000));
  const range = makeRange(channels);
  await renderChain(range, plain);
  for (const [c, samples] of range.made().entries()) {
    expect(samples.every((sample, i) => Math.abs(sample - channels[c][i] / 2) < 1e-6)).toBe(true);
  }
  expect(range.progress.at(-1)).toBe(1);
});

it('gives audio in time with the range, and what rings on', async () => {
  const limiter = { key: 'a', kind: 30, params: [0, 0, 5, 80, 1, 0], enabled: true };
  const step = Float32Array.from({ length: 5000 }, (_, i) => (i < 900 ? 0 : 0.5));
  const range = makeRange([step]);
  await renderChain(range, { ...plain, chain: { fx: [limiter] }, tail: 100 });
  const [samples] = range.made();
  expect([samples.length, samples[899], samples[900], samples[4999], samples[5000]]).toEqual([
    5100, 0, 0.5, 0.5, 0,
  ]);
});

it('leaves channels alone that nobody wants', async () => {
  const channels = [1, 2, 3].map((level) => new Float32Array(10).fill(level / 4));
  const range = makeRange(channels, { selected: [false, true, false] });
  await renderChain(range, plain);
  expect(range.made()[1][0]).toBeCloseTo(0.25);
  expect(range.made()[2]).toHaveLength(0);
});

it('fails where an effect cannot run', async () => {
  const range = makeRange([new Float32Array(10)]);
  const chain = { fx: [{ ...quieter, kind: 9999 }] };
  await expect(renderChain(range, { ...plain, chain })).rejects.toThrow('Unknown effect kind 9999');
});
