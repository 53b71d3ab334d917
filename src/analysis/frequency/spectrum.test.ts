import { expect, test } from 'vitest';
import { makeDsp } from '../../../tests/built-dsp';
import {
  averageFrames,
  describeFrequency,
  describePeak,
  easeLevels,
  fullFrameSize,
  spectrumSeries,
} from './spectrum';

const silence = Number.NEGATIVE_INFINITY;

test.each([
  { what: 'a range of one frame', end: 1024, starts: [0] },
  { what: 'a little more', end: 1024 + 512, starts: [0, 512] },
  { what: 'a long range', end: 100_000, starts: [0, 32_992, 65_984, 98_976] },
])('$what is read from its start to its end', ({ end, starts }) => {
  expect(averageFrames(5000, 5000 + end, 1024, 4)).toEqual(starts.map((start) => 5000 + start));
});

const [L, R] = [
  [0, -20, -40],
  [0, -20, silence],
].map((levels) => Float32Array.from(levels));
const spectrum = { L, R, rate: 1760, fft: 4, label: 'Selection' };

test('the middle is the mean of both powers, and one channel is one series', () => {
  const [{ levels }] = spectrumSeries(spectrum, 'mid');
  expect(levels[1]).toBeCloseTo(-20);
  expect(levels[2]).toBeCloseTo(-43.01);
  expect(spectrumSeries({ ...spectrum, R: L }, 'both').map(({ name }) => name)).toEqual(['L']);
});

test('the reading names the highest frequency, which is never 0 Hz, or the one under the cursor', () => {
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
])('the peak of a tone of %d Hz is read between the bins', (frequency, name) => {
  const fft = 4096;
  const rate = 48000;
  const tone = Float32Array.from({ length: fft }, (_, i) => Math.cos((2 * Math.PI * frequency * i) / rate));
  const levels = makeDsp().analyzer(fft).frame(tone);
  const reading = describePeak({ ...spectrum, rate, fft }, [{ name: 'L', levels }]);
  expect(reading).toBe(`Selection: peak ${name} at 0.0 dB`);
});

test('levels that play rise at once and fall slowly, but not over spectra of another size', () => {
  const before = Float32Array.of(-50, -10);
  expect([...easeLevels(Float32Array.of(-20, -20), before)]).toEqual([-20, -14]);
  expect([...easeLevels(Float32Array.of(-20, -20, -20), before)]).toEqual([-20, -20, -20]);
});

test.each([
  [16_384, 8192, 8192],
  [4096, 5000, 4096],
  [16_384, 700, 512],
  [1024, 0, 256],
])('a frame of %d samples is as long as %d can fill', (fft, frames, size) => {
  expect(fullFrameSize(fft, frames)).toBe(size);
});
