import { afterEach, expect, test, vi } from 'vitest';
import { markerPrefs } from './marker-prefs';
import {
  adjustMarkersForDelete,
  adjustMarkersForInsert,
  createMarker,
  type Marker,
  markersInRange,
  nextMarkerName,
  rebaseMarkerChange,
} from './markers';

type Place = [start: number, duration: number];
const at = (...places: Place[]) => places.map(([start, duration]) => createMarker({ start, duration }));
const places = (markers: readonly Marker[]): Place[] =>
  markers.map(({ start, duration }) => [start, duration]);

afterEach(() => {
  markerPrefs.lock = false;
});

test('a delete moves, shortens or drops markers, and keeps their order', () => {
  const markers = at([50, 100], [90, 30], [100, 0], [101, 0], [120, 60], [150, 100], [200, 0]);
  expect(places(adjustMarkersForDelete(markers, 100, 200))).toEqual([
    [50, 50],
    [90, 10],
    [100, 0],
    [100, 50],
    [100, 0],
  ]);
});

test('an insert moves a range that starts there, but not a point', () => {
  const markers = at([100, 20], [100, 0], [90, 30], [90, 10], [101, 0]);
  expect(places(adjustMarkersForInsert(markers, 100, 10))).toEqual([
    [110, 20],
    [100, 0],
    [90, 40],
    [90, 10],
    [111, 0],
  ]);
});

test('locked markers stay where they are', () => {
  markerPrefs.lock = true;
  const markers = at([150, 0], [120, 10]);
  expect(adjustMarkersForDelete(markers, 100, 200)).toBe(markers);
  expect(adjustMarkersForInsert(markers, 0, 50)).toBe(markers);
});

test('markersInRange cuts markers to the range', () => {
  const markers = at([150, 0], [200, 0], [100, 0], [80, 40], [190, 50], [50, 50], [200, 10]);
  expect(places(markersInRange(markers, 100, 200))).toEqual([
    [50, 0],
    [0, 0],
    [0, 20],
    [90, 10],
  ]);
});

test('new markers take the first free number', () => {
  const named = ['Marker 01', 'Marker 03'].map((name) => createMarker({ start: 0, name }));
  expect(nextMarkerName(named)).toBe('Marker 02');
  expect(nextMarkerName(named, 'Cart')).toBe('Cart 01');
});

test('a marker edit applies to other history entries without moving unchanged markers', () => {
  const [a, b, c] = at([300, 0], [400, 0], [500, 0]);
  const [added] = at([10, 0]);
  const earlier = { markers: [a, b, c].map((marker) => ({ ...marker, start: marker.start + 1000 })) };
  const carry = rebaseMarkerChange([a, b, c], [a, { ...b, name: 'Chorus' }, added]);
  const carried = carry(earlier).markers.map(({ name, start }) => [name, start]);
  expect(carried).toEqual([
    ['', 10],
    ['', 1300],
    ['Chorus', 1400],
  ]);
});

test('the ids of new markers differ from those in stored sessions', async () => {
  const [stored] = at([0, 0]);
  vi.resetModules();
  const later = await import('./markers');
  expect(later.createMarker({ start: 0 }).id).not.toBe(stored.id);
});
