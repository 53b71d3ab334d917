import { describe, expect, test } from 'vitest';
import {
  formatHz,
  formatTickHz,
  frequencyScale,
  frequencyTicks,
  noteOfFrequency,
  zoomFrequencyRange,
} from './frequency-scale';

const full = { log: true, lo: 0, hi: 24_000 };

test('the more important frequencies get a label first', () => {
  const labels = (height: number) =>
    frequencyTicks(frequencyScale(full), height, 16).map(({ label }) => label);
  expect(labels(60)).toEqual(['100', '1k', '10k']);
  expect(labels(200)).toEqual(['50', '100', '200', '500', '1k', '2k', '5k', '10k', '20k']);
  const linear = frequencyTicks(frequencyScale({ log: false, lo: 0, hi: 24_000 }), 100, 16);
  expect(linear.map(({ label }) => label)).toEqual(['5k', '10k', '15k', '20k']);
  const near = frequencyTicks(frequencyScale({ log: false, lo: 12_900, hi: 14_100 }), 100, 30);
  expect(near.map(({ label }) => label)).toEqual(['13k', '13.5k', '14k']);
});

describe('zooming by frequency', () => {
  test.each([
    ['in from everything', full, 0.6, undefined, [82.6, 5813]],
    ['out past the ends', { log: true, lo: 100, hi: 20_000 }, 4, undefined, [0, 24_000]],
    [
      'in on a range that is narrow already',
      { log: false, lo: 1000, hi: 1030 },
      0.6,
      undefined,
      [1000, 1030],
    ],
    ['around a frequency', { log: false, lo: 0, hi: 24_000 }, 0.5, 6000, [3000, 15_000]],
  ])('%s', (_, range, factor, anchor, [lo, hi]) => {
    const zoomed = zoomFrequencyRange(range, factor, 24_000, anchor);
    expect(zoomed.lo).toBeCloseTo(lo, 1);
    expect(zoomed.hi).toBeCloseTo(hi, -0.5);
  });
});

test('frequencies are formatted briefly', () => {
  expect([149.6, 1500, 12_000, 12_500].map(formatTickHz)).toEqual(['150', '1.5k', '12k', '13k']);
  expect([1234.4, 9999.6, 12_345].map(formatHz)).toEqual(['1,234 Hz', '10,000 Hz', '12.3 kHz']);
  expect(noteOfFrequency(1000)).toEqual({ name: 'B5', cents: 21, midi: 83 });
  expect(noteOfFrequency(10)).toMatchObject({ name: 'D#-1' });
});
