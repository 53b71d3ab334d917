import { expect, test } from 'vitest';
import { activeCrossfades } from '../../session/edits/overlaps';
import { sessionWith } from '../../session/edits/test-session';
import { createClip } from '../../session/records';
import { addTakes, splitTakes } from './takes';

const second = 48_000;
const punch = { start: 10 * second, end: 14 * second };

test.each([
  ['all of it without a selection', 5, 3, null, false, [[0, 5, 3]]],
  ['what falls into the selection', 6.1, 8, punch, false, [[2, 4, 10]]],
  ['what was recorded of it', 3, 8, punch, false, [[2, 1, 10]]],
  ['nothing before it', 1, 8, punch, false, []],
  [
    'each pass of a loop',
    15.5,
    8,
    punch,
    true,
    [
      [2, 4, 10],
      [6, 4, 10],
      [10, 4, 10],
      [14, 1.5, 10],
    ],
  ],
  [
    'no pass that had just begun',
    10.9,
    8,
    punch,
    true,
    [
      [2, 4, 10],
      [6, 4, 10],
    ],
  ],
  ['part of the first pass', 3, 8, punch, true, [[2, 1, 10]]],
])('a recording keeps %s', (_, recorded, from, range, loop, expected) => {
  const takes = splitTakes(recorded * second, from * second, range, loop, second);
  const seconds = takes.map(({ start, length, at }) => [start, length, at].map((frame) => frame / second));
  expect(seconds).toEqual(expected);
});

test('takes do not crossfade with clips below, and the last complete one is audible', () => {
  const state = sessionWith({ before: { span: [0, 60] }, behind: { span: [90, 200] } });
  const takes = [50, 50, 30].map((length) =>
    createClip({ trackId: 'one', sourceId: 'new', start: 50, length }),
  );
  const recorded = addTakes(state, [takes]);
  expect(recorded.clips.map(({ mute }) => mute)).toEqual([false, false, true, false, true]);
  expect(activeCrossfades(recorded)).toEqual([]);
  expect(recorded.clips.slice(0, 2)).toEqual(state.clips);
});
