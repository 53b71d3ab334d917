import { expect, test } from 'vitest';
import { AutomationPass } from './automation-pass';

const rate = 1000;
const points = (...pairs: [t: number, v: number][]) => pairs.map(([t, v]) => ({ t, v }));
const lane = Array.from({ length: 61 }, (_, second) => ({ t: second * rate, v: -10 }));

test('replaces the automation between start and stop by a held value', () => {
  const pass = new AutomationPass('t', 'volume', rate, 0, -3);
  expect(pass.write([], 5000, -3)).toEqual(points([0, -3], [5000, -3]));
  expect(pass.write(points([2000, 1], [6000, 1]), 5000, 0)).toEqual(
    points([0, -3], [5000, -3], [5001, 1], [6000, 1]),
  );
});

test('a touch keeps the level before and after it', () => {
  const pass = new AutomationPass('t', 'volume', rate, 2000, -8);
  pass.move(2040, -9);
  pass.released = true;
  const touched = (v: number) => points([1999, v], [2000, -8], [2040, -9], [2041, v]);
  expect(pass.write([], 9000, -1)).toEqual(touched(-1));
  expect(pass.write(points([0, -5]), 9000, -1)).toEqual([...points([0, -5]), ...touched(-5)]);
});

test('holds the value during a pause, and interpolates quick movements', () => {
  const pass = new AutomationPass('t', 'volume', rate, 0, -3);
  pass.move(20, -4);
  pass.move(120, -5);
  expect(pass.write([], 120, -3)).toEqual(points([0, -3], [20, -4], [119, -4], [120, -5]));
});

test('keeps the automation in a range that playback has skipped', () => {
  const pass = new AutomationPass('t', 'volume', rate, 0, -3);
  pass.jump(2000, 50_000);
  const written = pass.write(lane, 52_000, 0);
  const untouched = written.filter(({ v, t }) => v === -10 && t % rate === 0).map(({ t }) => t / rate);
  expect(untouched).toEqual([...Array(61).keys()].filter((s) => (s > 2 && s < 50) || s > 52));
});

test('keeps the last pass through a loop', () => {
  const pass = new AutomationPass('t', 'pan', rate, 10_000, 0);
  pass.move(12_000, 50);
  pass.jump(14_000, 10_000);
  pass.move(10_010, 20);
  expect(pass.write([], 11_000, 0)).toEqual(
    points(
      [9999, 0],
      [10_000, 50],
      [10_010, 20],
      [11_000, 20],
      [11_001, 0],
      [11_999, 0],
      [12_000, 50],
      [14_000, 50],
    ),
  );
});
