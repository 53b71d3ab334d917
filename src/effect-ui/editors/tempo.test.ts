import { expect, test } from 'vitest';
import { numberParam, timeParam } from '../../effects/params';
import { msToUnit, paramInUnit, rateToBeats, unitToMs } from './tempo';

const tempo = { tempo: 120, beatMs: 500, rate: 48_000 };

test.for([
  ['ms', 250, 250],
  ['beats', 250, 0.5],
  ['samples', 250, 12_000],
] as const)('%s', ([unit, ms, value]) => {
  expect(msToUnit(ms, unit, tempo)).toBe(value);
  expect(unitToMs(value, unit, tempo)).toBe(ms);
});

test('converts the range of a delay parameter to another unit', () => {
  const delay = numberParam('delay', 'Delay', -500, 2000, 250, 'ms', { step: 0.1 });
  expect(paramInUnit(delay, 'ms', tempo)).toBe(delay);
  expect(paramInUnit(delay, 'beats', tempo)).toMatchObject({
    min: -1,
    max: 4,
    default: 0.5,
    step: 0.001,
    unit: 'beats',
  });
  const echo = timeParam('delay', 'Delay', 1, 5000, 300);
  expect(paramInUnit(echo, 'beats', tempo).scale).toBe('log');
  expect(paramInUnit(echo, 'samples', tempo)).toMatchObject({ min: 48, max: 240_000, scale: 'linear' });
});

test('converts a rate to beats and back', () => {
  expect(rateToBeats(0.3, tempo)).toBeCloseTo(6.667, 3);
  expect(rateToBeats(4, tempo)).toBe(0.5);
});
