/*
 * Runs level effects over tiny channels whose results can be worked out by hand. Most results are
 * rounded before they are compared, which hides the errors of 32-bit samples. A longer signal
 * checks that a DC offset is measured across pieces.
 */
import { describe, expect, test } from 'vitest';
import { dcOffset } from '../catalogue/dc-offset';
import { fadeEnvelope, gainEnvelope } from '../catalogue/level-envelopes';
import { normalize } from '../catalogue/normalize';
import { envelope } from '../params';
import { runOver } from '../test-range';

const left = Float32Array.of(0.5, -0.25, 0.25, -0.5);
const right = Float32Array.of(0.25, 0, 0.25, 0);
/**
 * Adding 0 turns -0 into 0, since `toEqual` tells them apart.
 */
const rounded = (samples: Float32Array) =>
  Array.from(samples, (sample) => Math.round(sample * 1000) / 1000 + 0);

describe('Normalize', () => {
  // The peaks are 0.5 and 0.25, so the shared gain is 2, and separate gains are 2 and 4. Without
  // its mean of 0.125, the right channel peaks at 0.125 and gets a gain of 8: 0.25 becomes 0.125 ·
  // 8 + 0.1 = 1.1.
  test.each<[string, Record<string, unknown>, number[][]]>([
    [
      'keeps the balance',
      { unit: 0, targetDb: 0 },
      [
        [1, -0.5, 0.5, -1],
        [0.5, 0, 0.5, 0],
      ],
    ],
    [
      'normalizes each channel separately',
      { equal: false },
      [
        [1, -0.5, 0.5, -1],
        [1, 0, 1, 0],
      ],
    ],
    [
      'removes the DC offset before measuring, and sets a new one afterwards',
      { equal: false, removeDc: true, dcAmount: 10 },
      [
        [1.1, -0.4, 0.6, -0.9],
        [1.1, -0.9, 1.1, -0.9],
      ],
    ],
    [
      'only removes the DC offset',
      { normalizeTo: false, removeDc: true },
      [
        [0.5, -0.25, 0.25, -0.5],
        [0.125, -0.125, 0.125, -0.125],
      ],
    ],
  ])('%s', async (_, values, expected) => {
    const { channels, progress } = await runOver(normalize, [left, right], values);
    expect(channels.map(rounded)).toEqual(expected);
    expect(progress.at(-1)).toBe(1);
  });

  test('keeps silence', async () => {
    // Dividing the target by a peak of 0 would turn these samples into NaN.
    expect((await runOver(normalize, [new Float32Array(3)])).channels[0]).toEqual(new Float32Array(3));
  });

  test('measures only selected channels', async () => {
    const { channels } = await runOver(normalize, [left, right], {}, { selected: [false, true] });
    // If the left peak of 0.5 counted, the right channel would reach only 0.5.
    expect(channels.map(rounded)).toEqual([[], [1, 0, 1, 0]]);
  });
});

test('removes the DC offset of each channel', async () => {
  const long = Float32Array.from({ length: 600_000 }, (_, i) => 0.25 + 0.5 * Math.sin(i));
  const { channels } = await runOver(dcOffset, [long]);
  expect(channels[0].reduce((sum, sample) => sum + sample, 0) / long.length).toBeCloseTo(0, 6);
});

describe('envelopes', () => {
  // With a constant input of 1, the output is the gain itself.
  const ones = new Float32Array(5).fill(1);

  // In the smooth case, straight lines would give 0.125 and 0.625 instead of 0.094 and 0.594.
  test.each<[string, ReturnType<typeof envelope>, number, number[]]>([
    ['interpolate linearly', envelope([0, 0], [1, 1]), 0, [0, 0.25, 0.5, 0.75, 1]],
    ['are constant beyond their ends', envelope([0.25, 0.5], [0.75, 1]), 0, [0.5, 0.5, 0.75, 1, 1]],
    ['jump', envelope([0, 0], [0.5, 0], [0.5, 1], [1, 1]), 0, [0, 0, 0, 1, 1]],
    ['jump at the start', envelope([0, 0], [0, 1], [1, 1]), 0, [1, 1, 1, 1, 1]],
    ['interpolate smoothly', envelope([0, 0], [0.5, 0.25], [1, 1]), 1, [0, 0.094, 0.25, 0.594, 1]],
  ])('%s', async (_, points, curve, expected) => {
    const { channels } = await runOver(fadeEnvelope, [ones], { envelope: points, curve });
    expect(rounded(channels[0])).toEqual(expected);
  });

  test('have a gain of at most 4', async () => {
    // Expects the points to be clamped before interpolation. Clamping the gains afterwards would
    // give 4, 4, 4, 1.5, 0.
    const { channels } = await runOver(gainEnvelope, [ones], { envelope: envelope([0, 9], [1, -1]) });
    expect(rounded(channels[0])).toEqual([4, 3, 2, 1, 0]);
  });
});
