import { expect, test } from 'vitest';
import { moveTimeReference } from './time-reference';

const hour = 3600 * 48_000;

test.each([
  ['at another rate', `${10 * hour}`, 44_100, 0, `${10 * 3600 * 44_100}`],
  ['of a later part', `${10 * hour}`, 48_000, 96_000, `${10 * hour + 96_000}`],
  ['of both, from long ago', `${2n ** 60n}`, 96_000, 1, `${2n ** 61n + 2n}`],
  ['that is no number', 'ten o’clock', 44_100, 5, 'ten o’clock'],
])('a recording begins at the same time of the day: %s', (_, bextTimeRef, toRate, later, expected) => {
  expect(moveTimeReference({ bextTimeRef }, 48_000, toRate, later)).toEqual({ bextTimeRef: expected });
});
