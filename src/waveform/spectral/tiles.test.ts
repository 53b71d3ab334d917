import { expect, test } from 'vitest';
import { SampleChannel } from '../../audio/samples';
import { ByteBudgetCache } from './tile-cache';
import { countTileSamples, planSpectrogramTiles, readTileSamples, spectrogramHop } from './tiles';

const analysis = { fft: 2048, window: 3 };
const noise = Float32Array.from({ length: 600_000 }, (_, i) => Math.sin(i * i));
const channel = SampleChannel.fromSamples(noise);

function keys(of: SampleChannel, hop: number, start = 0, end = of.length): Set<string> {
  return new Set(planSpectrogramTiles(of, start, end, hop, analysis).map(({ key }) => key));
}

test('the hop gives a column per pixel, with at most 32 overlapping windows', () => {
  expect([3, 100, 10_000, 1e9].map((pixels) => spectrogramHop(pixels, 2048))).toEqual([
    64,
    64,
    8192,
    2 ** 22,
  ]);
});

test.each([64, 256, 1024, 4096])('scrolling at a hop of %i needs few new tiles', (hop) => {
  const seen = keys(channel, hop, 0, 200 * hop);
  const before = seen.size;
  for (let step = 1; step <= 50; step++) {
    for (const key of keys(channel, hop, step * hop, (200 + step) * hop)) seen.add(key);
  }
  expect(seen.size - before).toBeLessThanOrEqual(2);
});

test('a cut only changes the keys of adjacent tiles', () => {
  const known = keys(channel, 256);
  const cut = channel.splice(300_000, 301_000);
  const fresh = [...keys(cut, 256)].filter((key) => !known.has(key));
  expect(fresh.length).toBeGreaterThan(0);
  expect(fresh.length).toBeLessThan(5);
  expect(keys(SampleChannel.silence(2_000_000), 256).size).toBeLessThan(8);
});

test('the tiles of adjacent blocks have no gap', () => {
  const cut = channel.splice(300_000, 301_001).splice(100_007, 200_020);
  const tiles = planSpectrogramTiles(cut, 0, cut.length, 512, analysis);
  const gaps = tiles.slice(1).filter(({ x0 }, i) => x0 > tiles[i].x1);
  expect(gaps).toEqual([]);
});

test.each([
  [256, 2048],
  [512, 256],
  [1024, 4096],
  [8192, 2048],
])('a tile with hop %i and FFT size %i reads the samples around its columns', (hop, fft) => {
  const tiles = planSpectrogramTiles(channel, 100_000, 500_000, hop, { fft, window: 0 });
  expect(tiles[0].x0).toBeLessThanOrEqual(100_000);
  expect(tiles.at(-1)!.x1).toBeGreaterThanOrEqual(500_000);
  for (const tile of tiles) {
    const samples = new Float32Array(countTileSamples(tile)).fill(9);
    readTileSamples(channel, tile, samples);
    const step = tile.read.contiguous ? hop : fft;
    expect(samples.length).toBe((tile.cols - 1) * step + fft);
    const last = tile.cols - 1;
    const center = tile.centre0 + last * hop;
    expect(samples[last * step + fft / 2]).toBe(noise[center] ?? 0);
  }
});

test('the cache evicts the least recently used value, except the keys to keep', () => {
  const evicted: string[] = [];
  const cache = new ByteBudgetCache<number>(30, (_, key) => evicted.push(key));
  for (const key of ['a', 'b', 'c']) cache.set(key, 1, 10);
  cache.get('a');
  cache.set('d', 1, 10);
  cache.set('c', 2, 10);
  expect([evicted, cache.bytes]).toEqual([['b', 'c'], 30]);
  cache.set('e', 1, 20, new Set(['a', 'd', 'e']));
  expect([evicted.slice(2), cache.bytes]).toEqual([['c'], 40]);
});
