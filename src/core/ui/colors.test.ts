/*
 * Feeds CSS colour texts to the parser, and checks its result as hex digits and alpha, with opaque
 * black for texts it does not support, then mixes and formats colours.
 */
import { expect, test } from 'vitest';
import { formatHexColor, formatRgba, mixColors, parseCssColor } from './colors';

test.each<[string | undefined, string, number]>([
  [' #aBc ', '#aabbcc', 1],
  ['#11223380', '#112233', 128 / 255],
  ['rgba(45, 140, 235, 0.22)', '#2d8ceb', 0.22],
  ['rgb(45 140 235 / 0.5)', '#2d8ceb', 0.5],
  ['#abcd', '#000000', 1],
  ['red', '#000000', 1],
  [undefined, '#000000', 1],
])('%s', (text, hex, alpha) => {
  const color = parseCssColor(text);
  expect(formatHexColor(color)).toBe(hex);
  expect(color[3]).toBe(alpha);
});

test('colours are interpolated and formatted for CSS', () => {
  // Red goes a quarter of the way from 143 to 255, to 171 or ab.
  expect(mixColors(parseCssColor('#8f6cf0'), parseCssColor('#fff'), 0.25)).toBe('#ab91f4');
  expect(formatRgba(parseCssColor('#8f6cf0'), 0.22)).toBe('rgba(143, 108, 240, 0.22)');
});
