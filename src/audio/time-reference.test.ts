import { expect, test } from 'vitest';
import { moveTimeReference } from './time-reference';

const hour = 3600 * 48_000;

test.each([
  ['another sample rate', `${10 * hour}`, 44_100, 0, `${10 * 3600 * 44_100}`],
  ['a later start', `${10 * hour}`, 48_000, 96_000, `${10 * hour + 96_000}`],
  ['both, with a value beyond safe integers', `${2n ** 60n}`, 96_000, 1, `${2n ** 61n + 2n}`],
  ['an invalid value', 'ten o’clock', 44_100, 5, 'ten o’clock'],
])('adapts the time reference: %s', (_, bextTimeRef, toRate, later, expected) => {
  expect(moveTimeReference({ bextTimeRef }, 48_000, toRate, later)).toEqual({ bextTimeRef: expected });
});
