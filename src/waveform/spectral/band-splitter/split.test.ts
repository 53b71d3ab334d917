import { expect, test } from 'vitest';
import {
  builtInBandPresets,
  changeBandCount,
  crossoverError,
  defaultCrossovers,
  fitCrossovers,
  formatBandEdge,
  formatBandHz,
  moveCrossover,
} from './crossovers';
import { BandSplitter } from './split';

const rate = 48000;

/** The level of a signal at a frequency, in dB. */
function levelAt(samples: Float32Array, frequency: number): number {
  let re = 0;
  let im = 0;
  samples.forEach((sample, i) => {
    re += sample * Math.cos((2 * Math.PI * frequency * i) / rate);
    im += sample * Math.sin((2 * Math.PI * frequency * i) / rate);
  });
  return 20 * Math.log10(Math.hypot(re, im));
}

test.each([24, 48] as const)(
  'bands with slopes of %i dB add up to the input, which can be processed in blocks',
  (slope) => {
    const crossovers = [120, 500, 2500, 8000];
    const click = new Float32Array(rate / 2);
    click[100] = 1;
    const splitter = new BandSplitter(crossovers, rate, slope);
    const pieces = [click.subarray(0, 7777), click.subarray(7777)].map((piece) => splitter.split(piece));
    const bands = pieces[0].map((head, band) => Float32Array.from([...head, ...pieces[1][band]]));
    const sum = click.map((_, i) => bands.reduce((total, band) => total + band[i], 0));
    for (const frequency of [40, 120, 240, 500, 1100, 2500, 4500, 8000, 15_000]) {
      expect(Math.abs(levelAt(sum, frequency))).toBeLessThan(0.01);
    }
    crossovers.forEach((frequency, i) => {
      expect(levelAt(bands[i], frequency)).toBeCloseTo(-6, 0);
      expect(levelAt(bands[i], 2 * frequency)).toBeLessThan(-slope);
    });
  },
);

test('crossovers keep a minimum distance and stay below the Nyquist frequency', () => {
  expect(moveCrossover([100, 1000, 5000], 1, 80, rate)).toEqual([100, 106, 5000]);
  expect(moveCrossover([100, 1000], 1, 90_000, rate)).toEqual([100, 23_500]);
  expect(defaultCrossovers(4, rate)).toEqual([230, 850, 3200]);
  expect(defaultCrossovers(8, rate)).toEqual([120, 230, 440, 850, 1600, 3200, 6200]);
  expect(changeBandCount([100, 1000, 5000], 2, rate)).toEqual([100]);
  expect(fitCrossovers(builtInBandPresets[4], 16_000)).toEqual([120, 500, 2500]);
  expect(crossoverError([4000], 8000)).toBe('Crossovers must be between 20 Hz and 3999 Hz.');
  expect(crossoverError([1000, 1040], rate)).toBe('Crossovers must be at least 5% apart.');
  expect(crossoverError([Number.NaN], rate)).not.toBe('');
});

test('frequencies are rounded and have units', () => {
  expect([1234.5, 150, 87.25].map(formatBandHz)).toEqual(['1235 Hz', '150 Hz', '87.3 Hz']);
  expect([0, 120, 2000, 2500].map(formatBandEdge)).toEqual(['0 Hz', '120 Hz', '2 kHz', '2.5 kHz']);
});
