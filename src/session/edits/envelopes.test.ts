import { expect, test } from 'vitest';
import type { Envelope } from '../records';
import { insertEnvelopePoint, normalizeEnvelope, replaceEnvelopeRange, silenceClipRange } from './envelopes';
import { sessionWith } from './test-session';

const points = (...pairs: [t: number, v: number][]): Envelope => pairs.map(([t, v]) => ({ t, v }));

test('sorts points, limits them to the clip, and keeps one per frame', () => {
  expect(normalizeEnvelope(points([20, 3], [10.2, 1], [10, 2]), 15)).toEqual(points([10, 1], [15, 3]));
});

test('adds end points when the first point is inserted into an empty envelope', () => {
  expect(insertEnvelopePoint([], 400.4, -6, 1000)).toEqual({
    points: points([0, 0], [400, -6], [1000, 0]),
    index: 1,
  });
  expect(insertEnvelopePoint(points([5, 1], [10, 1]), 10, 2).index).toBe(2);
});

test('replaces the points of a range', () => {
  const lane = points([0, 0], [10, 1], [20, 2], [30, 3]);
  expect(replaceEnvelopeRange(lane, 10, 20, points([12, 9]))).toEqual(points([0, 0], [12, 9], [30, 3]));
});

test.each<[string, [number, number], Envelope, Envelope]>([
  ['in the middle', [100, 200], [], points([90, 0], [100, -96], [200, -96], [210, 0])],
  ['from the start', [-50, 200], [], points([0, -96], [200, -96], [210, 0])],
  ['to the end', [900, 2000], [], points([890, 0], [900, -96], [1000, -96])],
  [
    'on a slope',
    [100, 200],
    points([0, -10], [150, 0], [1000, 0]),
    points([0, -10], [90, -3.9], [100, -96], [200, -96], [210, 0], [1000, 0]),
  ],
])(
  'silences a range of a clip %s, and keeps the envelope around it',
  (_, [start, end], volumeEnv, expected) => {
    const session = sessionWith({ clip: { span: [0, 1000], volumeEnv }, later: { span: [2000, 2100] } });
    const silenced = silenceClipRange(session, ['clip', 'later'], start, end, 10);
    const heard = silenced.clips[0].volumeEnv.map(({ t, v }) => ({ t, v: Number(v.toFixed(1)) }));
    expect(heard).toEqual(expected);
    expect(silenced.clips[1]).toBe(session.clips[1]);
  },
);
