/*
 * Pins down how levels and pans turn into text and back, including text that holds no number, and
 * checks that the knob curve is undone by its inverse.
 */
import { expect, test } from 'vitest';
import { knobDbToPosition, knobPositionToDb } from './fader-curve';
import { formatDbShort, formatPan, formatVolumeDb, parseDb, parsePan } from './level-text';

// Silence is checked before rounding, so -95.99 reads -96.0 dB while -96 reads -∞. Halves round
// up: a pan of -0.5 is C, but 0.5 is R1.
test.each([
  [3, '+3.0 dB', '+3', 'R3'],
  [6.25, '+6.3 dB', '+6.3', 'R6'],
  [-0.04, '0.0 dB', '0', 'C'],
  [-0.5, '-0.5 dB', '-0.5', 'C'],
  [0.5, '+0.5 dB', '+0.5', 'R1'],
  [-95.99, '-96.0 dB', '-96', 'L96'],
  [-96, '-∞ dB', '-∞', 'L96'],
])('%d reads %s, %s and %s', (value, long, short, pan) => {
  expect([formatVolumeDb(value), formatDbShort(value), formatPan(value)]).toEqual([long, short, pan]);
});

test('parses an empty field as NaN, for which a control keeps its level', () => {
  expect(['+3 dB', '-2,5', 'inf', '', 'x'].map(parseDb)).toEqual([3, -2.5, -96, Number.NaN, Number.NaN]);
  // A lone r names a side but leaves no digits, hence NaN.
  expect(['l 12,5', 'c', 'r', '-5'].map(parsePan)).toEqual([-12.5, 0, Number.NaN, -5]);
});

test('pans to the side whose letter stands before or after the number', () => {
  expect(['L50', '50L', '50 left', 'R 20', '20r'].map(parsePan)).toEqual([-50, -50, -50, 20, 20]);
});

test.each([
  [-6, 0.3744],
  [-24, 0.2115],
  [0, 0.5],
])('converts %d dB to the position %d in an envelope, and back', (db, position) => {
  expect(knobDbToPosition(db)).toBeCloseTo(position, 4);
  expect(knobPositionToDb(knobDbToPosition(db))).toBeCloseTo(db, 6);
});
