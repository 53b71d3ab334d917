import { expect, test } from 'vitest';
import { parseNumber, parseWholeNumber } from './number-text';

test.each([
  ['-2,5', -2.5],
  ['−2.5 dB', -2.5],
  ['+,5', 0.5],
  ['87,5', 87.5],
  ['12 %', 12],
  ['ー１２．５ dB', -12.5],
  ['١٢٫٥', 12.5],
  ['', Number.NaN],
  ['dB', Number.NaN],
  ['1:30', Number.NaN],
  ['1.234,5', Number.NaN],
])('"%s" is read as %d', (text, value) => {
  expect(parseNumber(text)).toBe(value);
});

test('thousands separators are accepted in whole numbers only', () => {
  expect(['44,100', '44.100', '1 234 567', '2,5'].map(parseWholeNumber)).toEqual([
    44_100, 44_100, 1_234_567, 2.5,
  ]);
  expect(parseNumber('44,100')).toBe(44.1);
});
