/*
 * Checks positions and pitch ratios along a Doppler path with the values of the effect's first
 * preset, then renders noise to check that its length is kept.
 */
import { expect, test } from 'vitest';
import { dopplerShifter } from '../catalogue/doppler-shifter';
import { type DopplerPath, dopplerPitchRatio, dopplerPosition } from '../doppler-path';
import { runOver } from '../test-range';
import { normalizeValues } from '../values';

const values = normalizeValues(dopplerShifter, dopplerShifter.presets[0].values);
const car = values as unknown as DopplerPath;

test('passes in front of the listener, higher before and lower after', () => {
  expect(dopplerPosition(car, 1.6)).toEqual({ x: expect.closeTo(0), y: expect.closeTo(6) });
  expect(dopplerPosition(car, 0).x).toBeCloseTo(-40);
  expect(dopplerPitchRatio(car, 0.5)).toBeGreaterThan(1.05);
  expect(dopplerPitchRatio(car, 3)).toBeLessThan(0.95);
  // In a time of π/4, a speed of 6 covers about 4.71, a quarter of the circumference 2π · 3 ≈
  // 18.85, so the source is expected at x = 3.
  const orbit = { ...car, path: 1, radius: 3, velocity: 6, startAngle: 0, centerFront: 0, centerRight: 0 };
  expect(dopplerPosition(orbit, Math.PI / 4)).toEqual({ x: expect.closeTo(3), y: expect.closeTo(0) });
});

test('keeps the length of every channel', async () => {
  // Exceeds one piece of 524,288 frames, so reading by pieces takes a second, shorter one.
  const noise = Float32Array.from({ length: 600_000 }, (_, i) => Math.sin(i * i));
  const { channels } = await runOver(dopplerShifter, [noise, noise]);
  expect(channels.map((samples) => samples.length)).toEqual([600_000, 600_000]);
});
