/*
 * Checks which parameters of real effects are recognized as shaping levels, and the steady output
 * level computed from such settings.
 */
import { expect, test } from 'vitest';
import { dynamics } from '../../effects/catalogue/dynamics';
import { hardLimiter } from '../../effects/catalogue/hard-limiter';
import { reverb } from '../../effects/catalogue/reverb';
import { dynamicsTransferLevel, findDynamicsParams } from './dynamics-params';

test('the parameters that shape levels are found by name, the plainest first', () => {
  expect(findDynamicsParams(dynamics)).toMatchObject({
    threshold: 'threshold',
    ratio: 'ratio',
    makeup: 'makeup',
  });
  expect(findDynamicsParams(hardLimiter)).toEqual({ ceiling: 'ceiling', boost: 'inputBoost' });
  expect(findDynamicsParams(reverb)).toBeNull();
});

// In the knee case the input sits on the threshold: (0.25 - 1) * 4² / (2 * 8) = -0.75, hence
// -20.75. The last case shows that a ratio below 1 counts as 1.
test.for([
  [-30, { threshold: -20, ratio: 4 }, -30],
  [-8, { threshold: -20, ratio: 4 }, -17],
  [-20, { threshold: -20, ratio: 4, knee: 8 }, -20.75],
  [-8, { threshold: -20, ratio: 4, makeup: 5 }, -12],
  [-8, { boost: 6, ceiling: -3 }, -3],
  [-8, { threshold: -20, ratio: 0.5 }, -8],
] as const)('%s dB come out of %o as %s dB', ([input, settings, output]) => {
  expect(dynamicsTransferLevel(input, settings)).toBeCloseTo(output);
});
