import { expect, test } from 'vitest';
import { loudnessMeter } from '../../effects/catalogue/loudness-meter';
import { effectDefaults } from '../../effects/values';
import { LoudnessHistory } from './loudness-history';
import {
  customStandardIndex,
  findLoudnessStandard,
  formatLoudnessValue,
  formatMeasuredTime,
  loudnessScaleRange,
  parseLoudnessReadout,
} from './loudness-readout';

const defaults = effectDefaults(loudnessMeter);
const relative = { ...defaults, units: 1 };

test('formats loudness in LUFS, or relative to the target', () => {
  const both = (level: number) => [defaults, relative].map((values) => formatLoudnessValue(level, values));
  expect(both(-20.04)).toEqual(['-20.0', '+3.0']);
  expect(both(-25)).toEqual(['-25.0', '-2.0']);
  expect(both(Number.NEGATIVE_INFINITY)).toEqual(['-∞', '--']);
  expect([5, 65, 600].map(formatMeasuredTime)).toEqual(['0:05', '1:05', '10:00']);
});

test('the range of the meters includes the target', () => {
  expect(loudnessScaleRange(defaults)).toEqual([-41, -14]);
  expect(loudnessScaleRange({ ...defaults, scale: 1 })).toEqual([-59, -5]);
});

test('finds a standard by its target and ceiling', () => {
  expect(findLoudnessStandard({ target: -16, peakCeiling: -1 })).toBe(3);
  expect(findLoudnessStandard({ target: -16, peakCeiling: -2 })).toBe(customStandardIndex);
});

test('converts peaks to dB, and missing ones to silence', () => {
  const readout = [-20, -21, -22, 3, 0.5, 1, -18, -19, 7];
  expect(parseLoudnessReadout(readout)).toMatchObject({
    integrated: -22,
    truePeakDb: 0,
    seconds: 7,
    inputDb: Number.NEGATIVE_INFINITY,
  });
  expect(parseLoudnessReadout(readout.slice(1))).toBeNull();
});

test('the history is limited to a minute, and cleared by a new measurement', () => {
  const history = new LoudnessHistory();
  const add = (seconds: number) =>
    history.add(parseLoudnessReadout([-20, -20, -20, 0, 1, 1, 0, 0, seconds])!);
  for (const seconds of [0, 30, 60, 61]) add(seconds);
  expect(history.points.map(({ seconds }) => seconds)).toEqual([30, 60, 61]);
  add(0.1);
  expect(history.points).toHaveLength(1);
});
