import { expect, test } from 'vitest';
import { multiplesBetween, pickRulerTicks } from '../../timeline/ruler-ticks';
import { levelMarks, levelTicks } from './amplitude-ruler';
import { layOutLanes } from './lanes';

test('lanes share the height with a gap of one pixel, or all take the whole of it', () => {
  expect(layOutLanes(1, 501, false)).toEqual([{ top: 0, bottom: 501 }]);
  expect(layOutLanes(2, 501, false)).toEqual([
    { top: 0, bottom: 250 },
    { top: 251, bottom: 501 },
  ]);
  expect(layOutLanes(2, 501, true)).toEqual([
    { top: 0, bottom: 501 },
    { top: 0, bottom: 501 },
  ]);
});

test('level marks keep their distance, mirror below the centre and follow the vertical zoom', () => {
  const lane = { top: 0, bottom: 200 };
  const marks = levelMarks(lane, 1);
  expect(marks.map(({ db }) => db)).toEqual([-3, -6, -9, -18]);
  expect(marks[1]).toMatchObject({ y: expect.closeTo(49.9, 1), mirrored: expect.closeTo(150.1, 1) });
  expect(levelMarks(lane, 10)[0].db).toBe(-24);
  const ticks = levelTicks(lane, 1);
  expect(Math.min(...ticks)).toBe(0);
  expect(Math.max(...ticks)).toBe(200);
});

test.each([
  ['decimal', 48, 4800, 2400, '2.0'],
  ['decimal', 44.1 * 48, 48_000 * 5, 48_000, '2.0'],
  ['samples', 48, 4800, 2400, '96000'],
  ['bars', 400, 96_000, 24_000, '2:1.00'],
])(
  'a ruler in %s at %d frames a pixel has ticks on round times',
  (format, framesPerPixel, major, minor, label) => {
    const ticks = pickRulerTicks(framesPerPixel, { rate: 48_000, format, options: {} });
    expect(ticks).toMatchObject({ major, minor });
    expect(ticks.label(96_000)).toBe(label);
  },
);

test('ticks reach from edge to edge of the view, rounding errors aside', () => {
  expect(multiplesBetween(0.1 * 3, 0.3, 0.9)).toHaveLength(3);
  expect(multiplesBetween(10, 1, 9)).toEqual([]);
  expect(multiplesBetween(10, -5, 10)).toEqual([0, 10]);
});
