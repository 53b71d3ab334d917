import { expect, test } from 'vitest';
import { createMarker } from '../core/documents/markers';
import {
  appendToPlaylist,
  clampLoops,
  createPlaylistEntry,
  entryDuration,
  markerRanges,
  moveEntries,
  playlistPasses,
} from './playlist';

test('a range plays itself, and a point up to the next marker or the end', () => {
  const markers = [
    createMarker({ start: 20, duration: 5 }),
    createMarker({ start: 20 }),
    createMarker({ start: 50 }),
    createMarker({ start: 95, duration: 10 }),
    createMarker({ start: 100 }),
  ];
  const ranges = markerRanges(markers, 100);
  expect(markers.map(({ id }) => ranges.get(id))).toEqual([
    { start: 20, end: 25 },
    { start: 20, end: 50 },
    { start: 50, end: 95 },
    { start: 95, end: 100 },
    undefined,
  ]);
  const entries = [markers[0].id, 'gone', markers[3].id].map((id, i) => createPlaylistEntry(id, 3 - i));
  expect(entries.map((entry) => entryDuration(entry, ranges))).toEqual([15, 0, 5]);
  expect(playlistPasses(entries, ranges).map(({ start }) => start)).toEqual([20, 20, 20, 95]);
});

test.each([
  ['ab', 1, 'cab'],
  ['ab', -1, 'abc'],
  ['bc', 1, 'abc'],
  ['ac', -1, 'acb'],
  ['c', -1, 'acb'],
] as const)('%s of abc moved by %d gives %s', (selected, direction, expected) => {
  const entries = [...'abc'].map((id) => ({ id, markerId: id, loops: 1 }));
  const moved = moveEntries(entries, new Set(selected), direction);
  expect(moved.map(({ id }) => id).join('')).toBe(expected);
});

test('a marker is listed once, and loops are whole numbers up to 99', () => {
  const entries = appendToPlaylist(appendToPlaylist([], ['a', 'b']), ['b', 'c']);
  expect(entries.map(({ markerId }) => markerId)).toEqual(['a', 'b', 'c']);
  expect([0, Number.NaN, 2.4, 150, -3].map(clampLoops)).toEqual([1, 1, 2, 99, 1]);
});
