import { expect, test } from 'vitest';
import { describeCorrelation, formatSignedCorrelation, phaseCorrelation } from './correlation';
import { layOutPhaseMeter } from './meter-layout';

const wave = Float32Array.from({ length: 100 }, (_, i) => Math.sin(i));

test.each([
  { what: 'the same sound', other: wave.map((value) => 0.1 * value), text: '+1.00', meaning: 'mostly mono' },
  { what: 'the inverted sound', other: wave.map((value) => -value), text: '-1.00', meaning: 'out of phase' },
  {
    what: 'silence',
    other: new Float32Array(100),
    text: '+0.00',
    meaning: 'very wide, check mono compatibility',
  },
])('the correlation with $what is $text', ({ other, text, meaning }) => {
  const correlation = phaseCorrelation(wave, other);
  expect(formatSignedCorrelation(correlation)).toBe(text);
  expect(describeCorrelation(correlation)).toBe(`${text.replace('+', '')}, ${meaning}`);
});

test('a correlation that rounds to 0 is never shown as -0.00', () => {
  expect(formatSignedCorrelation(-0.001)).toBe('+0.00');
});

test('the phase meter has as many labels as fit, and +1 at the top when it is vertical', () => {
  const horizontal = layOutPhaseMeter(436, 60, false);
  expect(horizontal.labels.map(({ text }) => text).slice(0, 3)).toEqual(['-1.00', '-0.75', '-0.50']);
  expect([-1, 0, 1].map(horizontal.positionOf)).toEqual([18, 218, 418]);
  const vertical = layOutPhaseMeter(80, 66, true);
  expect(vertical.labels.map(({ text }) => text)).toEqual(['-1', '0', '+1']);
  expect([1, -1].map(vertical.positionOf)).toEqual([8, 58]);
});
