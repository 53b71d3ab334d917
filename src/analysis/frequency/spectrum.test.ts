import { expect, test } from 'vitest';
import { makeDsp } from '../../../tests/built-dsp';
import {
  applyBallistics,
  averageFrameStarts,
  describeFrequency,
  describePeak,
  fitFftSize,
  spectrumSeries,
} from './spectrum';

const silence = Number.NEGATIVE_INFINITY;

test.each([
  { what: 'a range of one frame', end: 1024, starts: [0] },
  { what: 'a little more', end: 1024 + 512, starts: [0, 512] },
  { what: 'a long range', end: 100_000, starts: [0, 32_992, 65_984, 98_976] },
])('the averaged frames of $what reach from start to end', ({ end, starts }) => {
  expect(averageFrameStarts(5000, 5000 + end, 1024, 4)).toEqual(starts.map((start) => 5000 + start));
});

const [L, R] = [
  [0, -20, -40],
  [0, -20, silence],
].map((levels) => Float32Array.from(levels));
const spectrum = { L, R, rate: 1760, fft: 4, label: 'Selection' };

test('mid is the average power of both channels, and mono is a single series', () => {
  const [{ levels }] = spectrumSeries(spectrum, 'mid');
  expect(levels[1]).toBeCloseTo(-20);
  expect(levels[2]).toBeCloseTo(-43.01);
  expect(spectrumSeries({ ...spectrum, R: L }, 'both').map(({ name }) => name)).toEqual(['L']);
});

test('the readout shows the peak, which is never at 0 Hz, or the frequency under the cursor', () => {
  const series = spectrumSeries(spectrum, 'both');
  expect(describePeak(spectrum, series)).toBe('Selection: peak 440 Hz (A4) at -20.0 dB');
  const right = spectrumSeries({ ...spectrum, R: Float32Array.of(0, -30, -10) }, 'both');
  expect(describePeak(spectrum, right)).toBe('Selection: peak 880 Hz (A5) at -10.0 dB');
  expect(describeFrequency(878, spectrum, series)).toBe('878 Hz  A5 -4 ct  L -40.0 dB  R -∞ dB');
});

test.each([
  [50, '50 Hz (G1)'],
  [100, '100 Hz (G2)'],
  [445, '445 Hz (A4)'],
  [1000, '1,000 Hz (B5)'],
])('the peak of a tone of %d Hz is interpolated between bins', (frequency, name) => {
  const fft = 4096;
  const rate = 48000;
  const tone = Float32Array.from({ length: fft }, (_, i) => Math.cos((2 * Math.PI * frequency * i) / rate));
  const levels = makeDsp().analyzer(fft).frame(tone);
  const reading = describePeak({ ...spectrum, rate, fft }, [{ name: 'L', levels }]);
  expect(reading).toBe(`Selection: peak ${name} at 0.0 dB`);
});

test('levels rise at once and fall slowly, except after a change of the FFT size', () => {
  const before = Float32Array.of(-50, -10);
  expect([...applyBallistics(Float32Array.of(-20, -20), before)]).toEqual([-20, -14]);
  expect([...applyBallistics(Float32Array.of(-20, -20, -20), before)]).toEqual([-20, -20, -20]);
});

test.each([
  [16_384, 8192, 8192],
  [4096, 5000, 4096],
  [16_384, 700, 512],
  [1024, 0, 256],
])('an FFT size of %d becomes one that %d frames fill', (fft, frames, size) => {
  expect(fitFftSize(fft, frames)).toBe(size);
});
