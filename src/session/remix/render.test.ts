import { expect, test } from 'vitest';
import { SampleChannel } from '../../audio/samples';
import { alignJoins } from './joins';
import { renderRemix } from './render';
import { renderBand } from './test-music';

const noise = Float32Array.from({ length: 200_000 }, (_, i) => Math.sin(i * i * 0.37));
const channel = SampleChannel.fromSamples(noise);

test('joins segments with equal-power crossfades, unless the source is too short for them', () => {
  const segments = [[0, 50_000], [100_000, 150_000], [0, 40_000]] as const; // biome-ignore format: pairs
  const [remix] = renderRemix([channel], segments, 576);
  const samples = remix.toArray();
  expect(samples.length).toBe(140_000);
  expect(samples.subarray(0, 49_712)).toEqual(noise.subarray(0, 49_712));
  expect(samples.subarray(50_288, 100_000)).toEqual(noise.subarray(100_288, 150_000));
  // There is no audio before the first frame of the source, so the last segment starts without a crossfade.
  expect(samples.subarray(100_000)).toEqual(noise.subarray(0, 40_000));
  const power = (from: number) => {
    const join = samples.subarray(from, from + 576);
    return join.reduce((sum, sample) => sum + sample * sample, 0) / join.length;
  };
  expect(power(49_712)).toBeCloseTo(power(20_000), 1);
});

test('shares the samples of a single segment, and pads it beyond the end of the source', () => {
  const [same] = renderRemix([channel], [[65_536, 131_072]], 576);
  expect(same.pieces[0].block).toBe(channel.pieces[1].block);
  const [longer] = renderRemix([channel], [[190_000, 210_000]], 576);
  expect([longer.length, longer.toArray(9_999, 10_002)]).toEqual([20_000, new Float32Array([noise[199_999], 0, 0])]); // biome-ignore format: one comparison
});

test('makes the joins of repetitive music inaudible', () => {
  const rate = 48000;
  const bar = renderBand([0, 0.5, 1, 1.5], rate);
  const song = SampleChannel.fromSamples(new Float32Array(8 * bar.length).map((_, i) => bar[i % bar.length]));
  const late = 2 * bar.length + 300;
  const aligned = alignJoins([song], [[0, 5 * bar.length], [late, song.length]], rate); // biome-ignore format: pairs
  expect(aligned[1][0]).toBe(2 * bar.length);
  const remix = renderRemix([song], aligned, 576)[0].toArray();
  const worst = remix.reduce((max, sample, i) => Math.max(max, Math.abs(sample - bar[i % bar.length])), 0);
  expect(worst).toBeLessThan(1e-3);
});
