import { expect, test } from 'vitest';
import { type TransferPoint, transfer } from '../../effects/params';
import {
  addTransferPoint,
  formatRatio,
  invertTransferCurve,
  removeTransferPoint,
  transferSegments,
} from './transfer-points';

const compressor = transfer([-100, -100], [-20, -20], [0, -13.3]);
const pairs = (points: readonly TransferPoint[]) => points.map(({ x, y }) => [x, y]);

test('lists segments from the loudest down', () => {
  const describe = (points: readonly TransferPoint[]) =>
    transferSegments(points).map(({ ratio, type, threshold }) => [formatRatio(ratio), type, threshold]);
  expect(describe(compressor)).toEqual([
    ['2.99:1', 'Compressor', 'Above -20.00 dB'],
    ['1.00:1', 'Neutral', 'Below -20.00 dB'],
  ]);
  expect(describe(transfer([0, -1], [-1, -1], [-51, -51], [-76, -101]))).toEqual([
    ['inf:1', 'Limiter', 'Above -1.00 dB'],
    ['1.00:1', 'Neutral', 'Below -1.00 dB'],
    ['1:2.00', 'Expander', 'Below -51.00 dB'],
  ]);
});

test('adds a point to the longest segment, and removes inner points', () => {
  const four = addTransferPoint(compressor);
  expect(pairs(four)).toEqual([
    [-100, -100],
    [-60, -60],
    [-20, -20],
    [0, -13.3],
  ]);
  expect(pairs(removeTransferPoint(four, -1))).toEqual(pairs(four.toSpliced(2, 1)));
  expect(pairs(removeTransferPoint(four, 3))).toEqual(pairs(four.toSpliced(2, 1)));
  expect(pairs(removeTransferPoint(four, 1))).toEqual(pairs(compressor));
});

test.for([
  [
    transfer([-100, -100], [-60, -100], [-40, -40], [0, 0]),
    [
      [-100, -100],
      [-99.9, -60],
      [-40, -40],
      [0, 0],
    ],
  ],
  [
    transfer([-100, -90], [-20, -20], [0, -10]),
    [
      [-100, -100],
      [-90, -100],
      [-20, -20],
      [-10, 0],
      [0, 0],
    ],
  ],
  [
    [],
    [
      [-100, -100],
      [0, 0],
    ],
  ],
] as const)('the inverse of %j is %j', ([points, inverted]) => {
  expect(pairs(invertTransferCurve(points))).toEqual(inverted);
});
