import { expect, test } from 'vitest';
import { AutomationPass } from './automation-pass';

const rate = 1000;
const points = (...pairs: [t: number, v: number][]) => pairs.map(([t, v]) => ({ t, v }));
const lane = Array.from({ length: 61 }, (_, second) => ({ t: second * rate, v: -10 }));

test('what was held from start to stop takes the place of the lane there', () => {
  const pass = new AutomationPass('t', 'volume', rate, 0, -3);
  expect(pass.write([], 5000)).toEqual(points([0, -3], [5000, -3]));
  expect(pass.write(points([2000, 1], [6000, 2]), 5000)).toEqual(points([0, -3], [5000, -3], [6000, 2]));
});

test('a pause holds the old value up to the new one, and a quick move does not', () => {
  const pass = new AutomationPass('t', 'volume', rate, 0, -3);
  pass.move(20, -4);
  pass.move(120, -5);
  pass.released = true;
  expect(pass.write([], 900)).toEqual(points([0, -3], [20, -4], [119, -4], [120, -5]));
});

test('what playback jumped over stays untouched', () => {
  const pass = new AutomationPass('t', 'volume', rate, 0, -3);
  pass.jump(2000, 50_000);
  const written = pass.write(lane, 52_000);
  const untouched = written.filter(({ v }) => v === -10).map(({ t }) => t / rate);
  expect(untouched).toEqual([...Array(61).keys()].filter((s) => (s > 2 && s < 50) || s > 52));
});

test('in a loop, the last round is what stays', () => {
  const pass = new AutomationPass('t', 'pan', rate, 10_000, 0);
  pass.move(12_000, 50);
  pass.jump(14_000, 10_000);
  pass.move(10_010, 20);
  expect(pass.write([], 11_000)).toEqual(
    points([10_000, 50], [10_010, 20], [11_000, 20], [11_999, 0], [12_000, 50], [14_000, 50]),
  );
});
