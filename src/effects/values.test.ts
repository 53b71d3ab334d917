import { describe, expect, test } from 'vitest';
import { amplify } from './catalogue/amplify';
import { setLinkedValue } from './linked-params';
import { paramFromPosition, paramTicks, paramToPosition } from './param-scale';
import { formatParam, parseInShownUnit, parseParam, splitValueUnit } from './param-text';
import {
  boolParam,
  choiceParam,
  decibelParam,
  type EffectParam,
  frequencyParam,
  numberParam,
  percentParam,
  timeParam,
} from './params';
import { coerceParam, normalizeValues, valuesEqual } from './values';

const frequency = frequencyParam('f', 'Frequency', 20, 20000, 1000);
const level = decibelParam('l', 'Level', -60, 0, -20);
const time = timeParam('t', 'Time', 0, 5000, 100);
const microseconds = numberParam('s', 'Shift', -1000, 1000, 0, 'µs');
const attack = numberParam('a', 'Attack', 0.1, 500, 10, 'ms', { step: 1 });
const curve: EffectParam = {
  id: 'c',
  label: 'Curve',
  type: 'curve',
  min: -30,
  max: 30,
  default: [{ f: 20, g: 0 }],
};
const transfer: EffectParam = { id: 'x', label: 'Curve', type: 'transfer', default: [], extendEnds: true };

describe('coerceParam', () => {
  test.each<[string, EffectParam, unknown, unknown]>([
    ['a text that is no number', level, 'loud', -20],
    ['a number past the range', level, 12, 0],
    ['null as 0', percentParam('p', 'Mix', 50, { min: 10 }), null, 10],
    ['a number between two steps', level, -3.1789, -3.2],
    ['whole steps from 0.1 on', attack, 10, 10],
    ['less than a whole step', attack, 0.1, 0],
    ['an odd quality factor', numberParam('q', 'Q', 0.1, 18, 1, '', { step: 0.01 }), Math.SQRT1_2, 0.71],
    ['a switch written as text', boolParam('b', 'On'), 'false', false],
    ['an option written as text', choiceParam('o', 'Type', ['A', 'B']), '1', 1],
    ['an option that does not exist', choiceParam('o', 'Type', ['A', 'B'], 1), 7, 1],
    ['an empty curve', curve, [], [{ f: 20, g: 0 }]],
    [
      'curve points out of order and range',
      curve,
      [{ f: 900, g: 99 }, { f: 0 }],
      [
        { f: 1, g: 0 },
        { f: 900, g: 30 },
      ],
    ],
    [
      'a transfer curve that begins late',
      transfer,
      [
        { x: -80, y: -70 },
        { x: -20, y: -30 },
      ],
      [
        { x: -100, y: -90 },
        { x: -80, y: -70 },
        { x: 0, y: -30 },
      ],
    ],
  ])('coerces %s', (_, param, raw, expected) => {
    expect(coerceParam(param, raw)).toEqual(expected);
  });

  test('returns a copy of default lists', () => {
    expect(coerceParam(curve, null)).not.toBe(curve.default);
  });
});

test('completes partial values, and recognises a preset in them', () => {
  const [, boost] = amplify.presets;
  const current = normalizeValues(amplify, { ...boost.values, right: '3', stray: 1 });
  expect(current).toEqual({ left: 3, right: 3, linked: true });
  expect(valuesEqual(current, normalizeValues(amplify, boost.values))).toBe(true);
});

test.each<[EffectParam, number, string, string, string]>([
  [frequency, 999, '999 Hz', '999', 'Hz'],
  [frequency, 1000, '1 kHz', '1', 'kHz'],
  [frequency, 12500, '12.5 kHz', '12.5', 'kHz'],
  [time, 1500, '1.50 s', '1.50', 's'],
  [numberParam('r', 'Ratio', 1, 30, 4, ':1', { step: 0.1 }), 4, '4.0:1', '4.0', ':1'],
  [level, -0.04, '0.0 dB', '0.0', 'dB'],
  [level, Number.NEGATIVE_INFINITY, '-inf', '-inf', ''],
])('shows a value with its unit', (param, value, text, number, unit) => {
  expect(formatParam(param, value)).toBe(text);
  expect(splitValueUnit(param, value)).toEqual([number, unit]);
});

test.each<[EffectParam, string, number]>([
  [frequency, '1.5k', 1500],
  [frequency, ' 2 kHz', 2000],
  [time, '0,5 s', 500],
  [time, '0:02.5', 2500],
  [microseconds, '0.5 ms', 500],
  [microseconds, '0.0005 s', 500],
  [numberParam('d', 'Duration', 0.01, 3600, 5, 's'), '10:00', 600],
  [numberParam('r', 'Ratio', 1, 30, 4, ':1'), '8:1', 8],
  [level, '-inf', -60],
  [level, '-3dB', -3],
  [level, 'dB', Number.NaN],
])('parses typed text', (param, text, value) => {
  expect(parseParam(param, text)).toBe(value);
});

const silence = timeParam('t', 'Silence', 10, 10_000, 300);
test.each([
  [silence, 2000, '1.5', 1500],
  [silence, 2000, '150', 150],
  [silence, 300, '1.5', 1.5],
  [frequency, 8000, '12', 12_000],
  [frequency, 8000, '5 Hz', 5],
])('parses typed text in the shown unit if needed', (param, shown, text, value) => {
  expect(parseInShownUnit(param, shown, text)).toBe(value);
});

test('rounds the values of a logarithmic scale', () => {
  expect(paramToPosition(frequency, 200)).toBeCloseTo(1 / 3);
  expect([0, 0.5, 0.7, 1].map((at) => paramFromPosition(frequency, at))).toEqual([20, 632, 2520, 20000]);
});

test.each<[string, EffectParam, string[], number]>([
  ['20 Hz to 20 kHz', frequency, ['20', '100', '200', '1k', '2k', '10k', '20k'], 21],
  ['-60 to 0', level, ['-60', '-50', '-40', '-30', '-20', '-10', '0'], 6],
  ['1 to 30', numberParam('n', 'Ratio', 1, 30, 4), ['5', '10', '15', '20', '25', '30'], 6],
])('places ticks from %s', (_, param, labels, minor) => {
  const ticks = paramTicks(param);
  expect(ticks.major.map(({ label }) => label)).toEqual(labels);
  expect(ticks.minor).toHaveLength(minor);
});

test('changes linked parameters by the same amount, within their ranges', () => {
  const values = { left: 0, right: 47, linked: true };
  expect(setLinkedValue(amplify, values, 'left', 3)).toEqual({ left: 3, right: 48, linked: true });
  const apart = { ...values, linked: false };
  expect(setLinkedValue(amplify, apart, 'left', 3)).toEqual({ ...apart, left: 3 });
});
