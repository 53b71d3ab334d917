/*
 * Checks the rules of the marker list without an app or a page: how a new time is fitted into the
 * file, and how the list is searched and sorted.
 */
import { expect, test } from 'vitest';
import { createMarker } from '../core/documents/markers';
import { filterMarkerList, type MarkerTimeField, setMarkerTime } from './marker-table';

const length = 480_000;

// A start of 456,000 would put the end at 552,000, so it is pulled back to 480,000 - 96,000 =
// 384,000 and the duration survives. An end before the start gives a duration of 0, not a negative
// one.
test.each<[MarkerTimeField, number, { start: number; duration: number }]>([
  ['start', 456_000, { start: 384_000, duration: 96_000 }],
  ['start', -5, { start: 0, duration: 96_000 }],
  ['end', 96_000.4, { start: 48_000, duration: 48_000 }],
  ['end', 10, { start: 48_000, duration: 0 }],
  ['end', 1e9, { start: 48_000, duration: 432_000 }],
  ['duration', 1e9, { start: 48_000, duration: 432_000 }],
  ['duration', -1, { start: 48_000, duration: 0 }],
])('a range of 1 s to 3 s with its %s set to %d stays in the file', (field, frames, expected) => {
  const marker = createMarker({ start: 48_000, duration: 96_000 });
  expect(setMarkerTime(marker, field, frames, length)).toEqual({ ...marker, ...expected });
});

test('the list searches names and descriptions, and sorts in both directions', () => {
  const markers = [
    createMarker({ start: 1, name: 'b' }),
    createMarker({ start: 2, name: 'A', type: 'cd' }),
    createMarker({ start: 3, name: 'B', description: 'an Aside' }),
  ];
  const starts = (...args: Parameters<typeof filterMarkerList>) =>
    filterMarkerList(...args).map(({ start }) => start);
  // Case is ignored, so "b" and "B" tie and keep their order. The other direction reverses ties as
  // well.
  expect(starts(markers, '', null, { col: 'name', dir: 1 })).toEqual([2, 1, 3]);
  expect(starts(markers, '', null, { col: 'name', dir: -1 })).toEqual([3, 1, 2]);
  // The spaces around the query are dropped. Marker 3 is found by its description.
  expect(starts(markers, ' a ', null, { col: 'start', dir: 1 })).toEqual([2, 3]);
  expect(starts(markers, 'a', new Set(['cue']), { col: 'start', dir: 1 })).toEqual([3]);
});
