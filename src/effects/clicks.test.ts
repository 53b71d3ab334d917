import { expect, test } from 'vitest';
import { clickPopEliminator } from './catalogue/click-repair';
import {
  type ClickCurves,
  classifyClick,
  clickThresholds,
  suggestClickLevels,
  windowPowerDb,
} from './clicks';
import { effectDefaults } from './values';

const defaults = effectDefaults(clickPopEliminator) as unknown as ClickCurves;

test.each<[string, [strength: number, db: number, core: number], Partial<ClickCurves>, number]>([
  ['under the Reject curve', [40, -24, 8], {}, 1],
  ['over both curves', [50, -24, 8], {}, 2],
  ['under both curves', [20, -24, 8], {}, 0],
  ['in quiet audio', [35, -60, 8], {}, 2],
  ['between two corners', [60, -18, 8], {}, 1],
  ['between two corners, and stronger', [62, -18, 8], {}, 2],
  ['of light crackle', [60, -24, 3], { crackle: true }, 0],
  ['too wide for crackle', [60, -24, 5], { crackle: true }, 2],
  ['under the Reject curve, without that', [40, -24, 8], { verify: false }, 2],
])('classifies a click %s', (_, [strength, db, core], values, expected) => {
  expect(classifyClick({ strength, db, core }, { ...defaults, ...values })).toBe(expected);
});

test('calculates both curves from sensitivity and discrimination', () => {
  const reject = (sensitivity: number, discrimination: number) =>
    Object.values(clickThresholds({ sensitivity, discrimination }));
  expect(reject(60, 30)).toEqual([24, 34, 30, 42, 60, 81]);
  expect(reject(100, 400)).toEqual([0, 40, 0, 40, 0, 40]);
  expect(reject(1, 400)).toEqual([59, 150, 74, 150, 149, 150]);
});

test('suggests levels for the curves from those of the audio', () => {
  expect(suggestClickLevels([-80, -100, Number.NEGATIVE_INFINITY])).toBeNull();
  expect(suggestClickLevels([-30])).toEqual({ levelMax: -30, levelAvg: -31, levelMin: -32 });
});

test('measures the power on both sides of a click', () => {
  expect(windowPowerDb(Float32Array.of(1, 0.1, 9, 0.1), -5, 0, 3, 9)).toBeCloseTo(-20);
});
