import { expect, test } from 'vitest';
import { driftCorrectionRate, videoSyncStep } from './synced-video';

test.each([
  ['far off, it jumps', 5.5, true, 25, { seek: 5, rate: 1 }],
  ['ahead, it slows down', 5.04, true, 25, { rate: 0.92 }],
  ['far ahead, it does so as much as nobody sees', 5.1, true, 25, { rate: 0.9 }],
  ['behind, it hurries', 4.95, true, 25, { rate: 1.1 }],
  ['in step, it plays as it is', 4.98, true, 25, { rate: 1 }],
  ['while it stands, the frame that is there will do', 5.01, false, 25, {}],
  ['but not the next one', 5.03, false, 25, { seek: 5 }],
  ['nor the one before, however near', 4.99, false, 25, { seek: 5 }],
  ['nor one of a rate that is not known', 5.021, false, 0, { seek: 5 }],
])('%s', (_, current, plays, fps, step) => {
  const { seek, rate } = videoSyncStep(current, 5, plays, fps);
  expect({ seek, rate: rate && Number(rate.toFixed(9)) }).toEqual({
    seek: undefined,
    rate: undefined,
    ...step,
  });
});

test('right after a jump it hurries or waits until it is in step, and leaves small differences alone', () => {
  const steps = [
    [-0.25, 1, 1.5],
    [-0.02, 1.5, 1.5],
    [0.01, 1.5, 1],
    [-0.02, 1, 1],
    [0.25, 1, 0.5],
    [0.02, 0.5, 0.9],
    [0.02, 1, 1],
  ];
  for (const [drift, rate, next] of steps) expect(driftCorrectionRate(drift, rate)).toBe(next);
});
