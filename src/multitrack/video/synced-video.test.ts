import { expect, test } from 'vitest';
import { driftCorrectionRate, videoSyncStep } from './synced-video';

test.each([
  ['seeks after a large drift', 5.5, true, 25, { seek: 5, rate: 1 }],
  ['slows down while it is ahead', 5.04, true, 25, { rate: 0.92 }],
  ['limits the change of the rate', 5.1, true, 25, { rate: 0.9 }],
  ['speeds up while it is behind', 4.95, true, 25, { rate: 1.1 }],
  ['plays at normal speed while it is in sync', 4.98, true, 25, { rate: 1 }],
  ['while paused, keeps the right frame', 5.015, false, 25, {}],
  ['while paused, corrects the next frame', 5.05, false, 25, { seek: 5.02 }],
  ['while paused, corrects the previous frame, however near', 4.99, false, 25, { seek: 5.02 }],
  [
    'while paused, seeks away from the start of a frame, where files may show the previous one',
    5,
    false,
    25,
    { seek: 5.02 },
  ],
  ['while paused, seeks if the frame rate is unknown', 5.021, false, 0, { seek: 5 }],
])('%s', (_, current, plays, fps, step) => {
  const { seek, rate } = videoSyncStep(current, 5, plays, fps);
  expect({ seek, rate: rate && Number(rate.toFixed(9)) }).toEqual({
    seek: undefined,
    rate: undefined,
    ...step,
  });
});

test('finds the frames of long NTSC videos', () => {
  const duration = 1001 / 24_000;
  const { seek } = videoSyncStep(0, 200_000 * duration, false, 23.976);
  expect(seek).toBeCloseTo(200_000.5 * duration, 6);
});

test('corrects drift strongly after a seek, with hysteresis for small differences', () => {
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
