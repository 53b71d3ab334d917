import { expect, test } from 'vitest';
import { faderDbToPosition, faderPositionToDb } from './fader-curve';

test.each([
  [-60, 0.02],
  [-6, 0.648],
  [0, 0.78],
  [6, 0.884],
  [15, 1],
])('converts %f dB to the fader position %f, and back', (db, position) => {
  expect(faderDbToPosition(db)).toBeCloseTo(position, 12);
  expect(faderPositionToDb(position)).toBeCloseTo(db, 10);
});

test('the fader ends at silence and at +15 dB', () => {
  expect([-200, Number.NaN, 40].map(faderDbToPosition)).toEqual([0, 0, 1]);
  expect([-1, 0, 0.01, 2].map(faderPositionToDb)).toEqual([-96, -96, -78, 15]);
});
