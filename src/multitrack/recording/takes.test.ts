import { expect, test } from 'vitest';
import { splitTakes } from './takes';

const second = 48_000;
const punch = { start: 10 * second, end: 14 * second };

test.each([
  ['all of it without a selection', 5, 3, null, false, [[0, 5, 3]]],
  ['what falls into the selection', 6.1, 8, punch, false, [[2, 4, 10]]],
  ['what there is of it', 3, 8, punch, false, [[2, 1, 10]]],
  ['nothing before it', 1, 8, punch, false, []],
  [
    'each whole pass of a loop',
    15.5,
    8,
    punch,
    true,
    [
      [2, 4, 10],
      [6, 4, 10],
      [10, 4, 10],
    ],
  ],
  ['part of the first pass', 3, 8, punch, true, [[2, 1, 10]]],
])('a recording keeps %s', (_, recorded, from, range, loop, expected) => {
  const takes = splitTakes(recorded * second, from * second, range, loop);
  const seconds = takes.map(({ start, length, at }) => [start, length, at].map((frame) => frame / second));
  expect(seconds).toEqual(expected);
});
