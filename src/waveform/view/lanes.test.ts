import { expect, test } from 'vitest';
import { levelMarks, levelTicks } from './amplitude-ruler';
import { laneAt, layOutLanes } from './lanes';

test('lanes divide the height with gaps of one pixel, and layered lanes span all of it', () => {
  const band = { top: 100, bottom: 601 };
  expect(layOutLanes(1, band)).toEqual([band]);
  const lanes = layOutLanes(2, band);
  expect(lanes).toEqual([
    { top: 100, bottom: 350 },
    { top: 351, bottom: 601 },
  ]);
  expect([98, 99, 350, 352, 602, 603].map((y) => laneAt(lanes, y))).toEqual([-1, 0, 0, 1, 1, -1]);
  expect(layOutLanes(2, band, true)).toEqual([band, band]);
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
