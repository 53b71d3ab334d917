/*
 * Checks the arithmetic of control ranges without a DOM: snapping to steps, then moves, key steps
 * and positions on a logarithmic scale.
 */
import { expect, test } from 'vitest';
import { coerceToRange, moveInRange, normalizedValue, snapToStep, stepInRange } from './control-range';

test('values are snapped to steps without floating-point noise', () => {
  expect(snapToStep(0.1 + 0.2, 0.1)).toBe(0.3);
  expect(snapToStep(0.7, 0.25)).toBe(0.75);
  expect(snapToStep(-0.01, 0.1)).toBe(0);
  expect(snapToStep(1 / 3, 0)).toBe(1 / 3);
});

/** From 10 to 1000, in whole numbers. */
const logarithmic = {
  min: 10,
  max: 1000,
  step: 0.0025,
  scale: {
    // 100 is halfway, as log10(100 / 10) / 2 = 0.5.
    toNormalized: (value: number) => Math.log10(value / 10) / 2,
    fromNormalized: (place: number) => Math.round(10 * 10 ** (2 * place)),
  },
};

test('a scale applies to movements, but not to typed values', () => {
  expect(coerceToRange(logarithmic, 123.4)).toBe(123.4);
  expect(moveInRange(logarithmic, 10, 200)).toBe(100);
  expect(moveInRange(logarithmic, 100, 1000)).toBe(1000);
  expect(normalizedValue(logarithmic, 100)).toBe(0.5);
});

test('a key press always changes the value, however small the steps are', () => {
  expect(moveInRange(logarithmic, 10, 1)).toBe(10);
  // One step leads to 10.12, which rounds back to 10. The step is repeated until the fifth, at
  // 0.0125, gives 10.59 and thus 11.
  expect(stepInRange(logarithmic, 10, 1)).toBe(11);
  expect(stepInRange(logarithmic, 11, -1)).toBe(10);
  expect(stepInRange(logarithmic, 10, -1)).toBe(10);
});
