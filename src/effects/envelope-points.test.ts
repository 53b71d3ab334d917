import { expect, test } from 'vitest';
import {
  insertEnvelopeParamPoint,
  moveEnvelopeParamPoint,
  normalizedEnvelopeAt,
  normalizeEnvelopeParam,
  resamplePoints,
} from './envelope-points';

const jump = [
  { t: 0, v: 0 },
  { t: 0.5, v: 0 },
  { t: 0.5, v: 1 },
  { t: 1, v: 1 },
];

test('makes any points span the range', () => {
  const held = [
    { t: 0, v: 3 },
    { t: 1, v: 3 },
  ];
  expect(normalizeEnvelopeParam([{ t: 0.4, v: 9 }], { max: 3 })).toEqual(held);
  expect(normalizeEnvelopeParam([], { min: 3 })).toEqual(held);
});

test('jumps between two points at the same time', () => {
  expect([0, 0.5, 0.501, 1].map((t) => normalizedEnvelopeAt(jump, t))).toEqual([0, 0, 1, 1]);
  const eased = resamplePoints([jump[0], jump[3]], 5, { smooth: true, map: (v) => 100 * v });
  expect(eased.map(Math.round)).toEqual(Float32Array.of(0, 15, 50, 85, 100));
});

test('adds and moves points, but never past their neighbours', () => {
  const line = [jump[0], jump[3]];
  const { points, index } = insertEnvelopeParamPoint(line, 0.0005);
  expect([index, points[1]]).toEqual([1, { t: 0.001, v: 0.001 }]);
  expect(insertEnvelopeParamPoint(points, 0.0015)).toEqual({ points, index: -1 });
  expect(moveEnvelopeParamPoint(points, 1, 2, 5, { max: 1 })[1]).toEqual({ t: 0.999, v: 1 });
  expect(moveEnvelopeParamPoint(points, 2, 0.3, 0.5)[2]).toEqual({ t: 1, v: 0.5 });
});
