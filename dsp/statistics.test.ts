import { expect, it } from 'vitest';
import { makeDsp } from '../tests/built-dsp';

const dsp = makeDsp();
const { x } = dsp;

/** Returns the `count` floats that a kernel writes. */
function measure(samples: ArrayLike<number>, count: number, kernel: (samples: number, out: number) => void) {
  const source = dsp.copyIn(samples);
  const out = dsp.floats(count);
  out.view().fill(0);
  kernel(source.ptr, out.ptr);
  const results = Array.from(out.view());
  source.free();
  out.free();
  return results;
}

it('counts clipped and non-finite samples, and sums the others', () => {
  expect(dsp.stats(Float32Array.of(0.5, -1, 0.25, 0))).toEqual([-1, 0.5, -0.25, 1.3125, 1, 0]);
  const nonFinite = [Number.NaN, Number.POSITIVE_INFINITY];
  expect(dsp.stats(Float32Array.of(32767 / 32768, 0.5, ...nonFinite, 1.5)).slice(4)).toEqual([2, 2]);
  expect(dsp.stats(new Float32Array(0))).toEqual([0, 0, 0, 0, 0, 0]);
  expect(dsp.stats(new Float32Array(10_000_000).fill(0.1))[2]).toBeCloseTo(1_000_000, -1);
});

it.each([
  { bits: 0, samples: [0, 0, 0] },
  { bits: 8, samples: [-1, 127 / 128, 0] },
  { bits: 16, samples: [0.5, 32767 / 32768] },
  { bits: 24, samples: [0.5, 2 ** -23] },
  { bits: 32, samples: [0.5, 1] },
  { bits: 32, samples: [0.5, 2 ** -24] },
  { bits: 32, samples: [-1.5] },
])('detects $bits bits in $samples', ({ bits, samples }) => {
  const source = dsp.copyIn(samples);
  expect(x.stats_bits(source.ptr, samples.length)).toBe(bits);
  source.free();
});

it('measures RMS levels of complete windows only, but the peak of the last part, too', () => {
  const samples = [1, -1, 0.5, 0.5, 0, 0, -3];
  expect(measure(samples, 4, (source, out) => x.stats_rms(source, 7, 2, out))).toEqual([0, 1, 1.5, 3]);
  expect(measure(samples, 4, (source, out) => x.stats_rms(source, 7, 8, out))).toEqual([0, 0, 0, 0]);
  expect(measure(samples, 4, (source, out) => x.special_peaks(source, 7, 2, out))).toEqual([1, 0.5, 0, 3]);
});

it.each([
  { length: 1023, frames: 0 },
  { length: 1024 + 255, frames: 1 },
  { length: 1024 + 256, frames: 2 },
])('adds the power of $frames whole frames in $length samples to a noise profile', ({ length, frames }) => {
  const size = 1024;
  const tone = Float32Array.from({ length }, (_, i) => Math.sin((2 * Math.PI * 100 * i) / size));
  const sums = measure(tone, size / 2 + 1, (source, out) => {
    expect(x.rs_noise_profile(source, length, size, out)).toBe(frames);
  });
  expect(sums[100]).toBeCloseTo(frames, 5);
  expect(sums[size / 2]).toBeCloseTo(0, 9);
});
