import { expect, test } from 'vitest';
import { pinkNoise, sine } from '../../dsp/effects/test-effect';
import { SampleChannel } from '../audio/samples';
import { noiseReduction } from './catalogue/noise-reduction';
import { makeChainEntry } from './chain-entry';
import { noiseFloorAt, noiseFloorCurve } from './noise-floor';
import { measureNoisePrint, noisePrintBlob, parseNoisePrint, serializeNoisePrint } from './noise-print';
import { curve } from './params';
import { dsp, runOver } from './test-range';

const rate = 48000;
const measure = (samples: Float32Array) => measureNoisePrint(dsp, [SampleChannel.fromSamples(samples)], rate);
const noise = pinkNoise(10 * rate);

test.each([
  [3000, 2048],
  [300, 256],
  [4096, 4096],
])('measures %i frames with a transform of %i', async (length, fftSize) => {
  const print = await measure(noise.subarray(0, length));
  expect([print.fftSize, print.channels[0].length]).toEqual([fftSize, fftSize / 2 + 1]);
});

test('measures the same in pieces as at once, and ignores a DC offset', async () => {
  const mean = noise.reduce((sum, sample) => sum + sample, 0) / noise.length;
  const print = await measure(noise.map((sample) => sample + 0.01));
  const source = dsp.copyIn(noise.map((sample) => sample - mean));
  const sums = dsp.floats(2049);
  sums.view().fill(0);
  const frames = dsp.x.rs_noise_profile(source.ptr, source.n, 4096, sums.ptr);
  expect(print.frames).toBe(frames);
  print.channels[0].forEach((power, bin) => {
    expect(Math.abs(power / (sums.view()[bin] / frames) - 1)).toBeLessThan(1e-4);
  });
  source.free();
  sums.free();
  await expect(measure(noise.subarray(0, 255))).rejects.toThrow('a few milliseconds of noise');
});

test('is restored from its file, and rejects invalid ones', async () => {
  const print = await measure(noise.subarray(0, 300));
  const file = JSON.parse(JSON.stringify(serializeNoisePrint(print)));
  const read = parseNoisePrint(JSON.stringify({ ...file, version: 2, rate: '48000' }));
  expect(read).toEqual({
    ...print,
    id: print.id + 1,
    channels: [print.channels[0].map((power) => Number(power.toPrecision(6)))],
  });
  const bins = file.channels[0];
  expect(() => parseNoisePrint('{"type": ')).toThrow('not a noise print');
  for (const broken of [
    { type: 'other' },
    { channels: [] },
    { channels: [bins.slice(1)] },
    { channels: [bins.with(3, -1)] },
    { channels: [bins.with(3, 1e39)] },
    { channels: [bins.with(3, null)] },
    { fftSize: 1000, channels: [Array(501).fill(0)] },
  ]) {
    expect(() => parseNoisePrint({ ...file, ...broken })).toThrow('not a noise print');
  }
});

test('is sent to the kernel with the threshold curve applied', async () => {
  const noisePrint = await measure(noise.subarray(0, 4096));
  const doc = { sampleRate: rate, noisePrint };
  const flat = makeChainEntry(noiseReduction, { curve: curve([20, 0], [99, 0], [20000, 0]) }, { doc });
  expect(flat.data![0].id).toBe(`np${noisePrint.id}`);
  const raised = noisePrintBlob(noisePrint, curve([20, 10], [20000, 10]));
  expect([...raised.subarray(0, 4)]).toEqual([4096, 1, rate, 2049]);
  expect(raised[500] / flat.data![0].values[500]).toBeCloseTo(10, 3);
  expect(noisePrintBlob(noisePrint, curve([20, 10], [20000, 10]))).toBe(raised);
});

test('removes noise and preserves a tone', async () => {
  const hiss = noise.map((sample) => sample / 10);
  const tone = sine(1000, -12, hiss.length);
  const noisePrint = await measure(hiss.subarray(0, 2 * rate));
  const doc = { sampleRate: rate, noisePrint };
  const values = { reduction: 100, reduceBy: 30 };
  const mixed = tone.map((sample, i) => sample + (i < 5 * rate ? 0 : hiss[i]));
  const { channels } = await runOver(noiseReduction, [mixed, hiss], values, { doc });
  const power = (samples: Float32Array) => samples.reduce((sum, sample) => sum + sample * sample, 0);
  const later = [6 * rate, 9 * rate] as const;
  const left = power(channels[1].subarray(...later)) / power(hiss.subarray(...later));
  expect(10 * Math.log10(left)).toBeLessThan(-20);
  const difference = channels[0].map((sample, i) => sample - tone[i]).subarray(rate, 4 * rate);
  expect(10 * Math.log10(power(difference) / power(tone.subarray(rate, 4 * rate)))).toBeLessThan(-40);
  await expect(runOver(noiseReduction, [mixed])).rejects.toThrow('Capture a noise print first');
});

test('converts a noise floor to a curve', () => {
  const powers = new Float32Array(2049).fill(1e-6);
  const floor = noiseFloorCurve(powers, 4096, rate);
  expect(floor).toHaveLength(24);
  expect(floor.map(({ f }) => f).slice(0, 6)).toEqual([1, 200, 500, 1000, 2000, 3157.9]);
  expect(floor.every(({ g }) => g === -60)).toBe(true);
  expect(noiseFloorCurve(powers, 4096, 8000).map(({ f }) => f)).toHaveLength(22);
  const sloped = curve([1, -100], [201, -80], [20100, -60]);
  expect([0, 101, 2010, 22000].map((f) => Math.round(noiseFloorAt(sloped, f)))).toEqual([
    -100, -90, -70, -60,
  ]);
});
