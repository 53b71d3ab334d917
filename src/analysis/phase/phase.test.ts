import { expect, test } from 'vitest';
import { describeCorrelation, formatCorrelation, phaseCorrelation } from './correlation';
import { layOutPhaseMeter } from './meter-layout';

const wave = Float32Array.from({ length: 100 }, (_, i) => Math.sin(i));

test.each([
  { what: 'the same sound', other: wave.map((value) => 0.1 * value), text: '+1.00', says: 'mostly mono' },
  { what: 'a turned one', other: wave.map((value) => -value), text: '-1.00', says: 'out of phase' },
  {
    what: 'silence',
    other: new Float32Array(100),
    text: '+0.00',
    says: 'very wide, check mono compatibility',
  },
])('beside $what the correlation reads $text', ({ other, text, says }) => {
  const correlation = phaseCorrelation(wave, other);
  expect(formatCorrelation(correlation)).toBe(text);
  expect(describeCorrelation(correlation)).toBe(`${text.replace('+', '')}, ${says}`);
});

test('a correlation just below 0 has no sign of its own', () => {
  expect(formatCorrelation(-0.001)).toBe('+0.00');
});

test('the phase meter has as many numbers as it has room for, and +1 on top when it stands', () => {
  const lying = layOutPhaseMeter(436, 60, false);
  expect(lying.labels.map(({ text }) => text).slice(0, 3)).toEqual(['-1.00', '-0.75', '-0.50']);
  expect([-1, 0, 1].map(lying.placeOf)).toEqual([18, 218, 418]);
  const standing = layOutPhaseMeter(80, 66, true);
  expect(standing.labels.map(({ text }) => text)).toEqual(['-1', '0', '+1']);
  expect([1, -1].map(standing.placeOf)).toEqual([8, 58]);
});
