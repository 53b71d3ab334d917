import { expect, test } from 'vitest';
import { multiplesBetween, pickRulerTicks } from './ruler-ticks';
import { snapGridStep } from './snapping';

test.each([
  ['decimal', 48, 4800, 2400, '2.0'],
  ['decimal', 44.1 * 48, 48_000 * 5, 48_000, '2.0'],
  ['samples', 48, 4800, 2400, '96000'],
  ['decimal', 0.04, 4.8, 2.4, '2.0000'],
  ['samples', 0.02, 2, 1, '96000'],
  ['bars', 400, 96_000, 24_000, '2:1.00'],
])(
  'a ruler in %s at %f frames per pixel has ticks at round times',
  (format, framesPerPixel, major, minor, label) => {
    const ticks = pickRulerTicks(framesPerPixel, { rate: 48_000, format, options: {} });
    expect(ticks).toMatchObject({ major, minor });
    expect(ticks.label(96_000)).toBe(label);
  },
);

test.each([
  ['smpte2398', '00:01:00:00'],
  ['smpte2997', '00:01:00:00'],
  ['smpte24', '00:01:00:00'],
  ['frames', '00:01:00:00'],
])('a ruler in %s has ticks at whole seconds of timecode, and clips snap to them', (format, label) => {
  const scale = { rate: 48_000, format, options: { fps: 12.5 } };
  const ticks = pickRulerTicks(500, scale);
  expect(ticks.label(60 * ticks.major)).toBe(label);
  expect(snapGridStep(500, scale, 12)).toBe(ticks.minor);
});

test('ticks include both edges of the view, despite rounding errors', () => {
  expect(multiplesBetween(0.1 * 3, 0.3, 0.9)).toHaveLength(3);
  expect(multiplesBetween(10, 1, 9)).toEqual([]);
  expect(multiplesBetween(10, -5, 10)).toEqual([0, 10]);
});
