import { expect, test } from 'vitest';
import { mergeDetections } from './detections';

test('merges detections that touch, with the highest value of each measure', () => {
  const detections = [
    { start: 40, end: 44, channel: 0, level: 1, db: -30, core: 2 },
    { start: 20, end: 30, channel: 1, level: 3, db: -20, core: 2 },
    { start: 10, end: 20, channel: 0, level: 2, db: -40, core: 5 },
  ];
  expect(mergeDetections(detections)).toEqual([
    { start: 10, end: 30, channels: [0, 1], level: 3, db: -20, core: 5 },
    { start: 40, end: 44, channels: [0], level: 1, db: -30, core: 2 },
  ]);
});
