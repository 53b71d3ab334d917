import { expect, test } from 'vitest';
import { splitEnvelope } from '../edits/envelopes';
import { createClip, createSessionState, type Envelope } from '../records';
import { dbToGain, envelopeValueAt } from './levels';
import { makeSource, mixSession } from './test-render';

const length = 32_000;
const lane = (...points: [t: number, v: number][]): Envelope => points.map(([t, v]) => ({ t, v }));

/** Volumes of tracks: a fade to the bottom, a slow rise, and steps. */
const lanes = [
  lane([0, 0], [length, -96]),
  lane([4000, -20], [28_000, 6]),
  lane([8000, 0], [8000, -12], [20_000, -12], [20_000, -3]),
];

test.each(lanes)('returns the level that the mixer plays', (...points) => {
  const state = createSessionState({ template: [{ id: 'a', automation: { volume: points, pan: [] } }] });
  const clips = [createClip({ trackId: 'a', sourceId: 'one', length })];
  const [output] = mixSession({ ...state, clips }, new Map([makeSource('one', length, () => 1)]), length);
  for (let frame = 1024; frame < length; frame += 1664) {
    expect(output[frame], `${frame}`).toBeCloseTo(dbToGain(envelopeValueAt(points, 'volume', frame)), 4);
  }
});

test('interpolates pans linearly, and is constant outside of the points', () => {
  const points = lane([0, -60], [100, 0]);
  expect([-1, 50, 200].map((t) => envelopeValueAt(points, 'pan', t))).toEqual([-60, -30, 0]);
  expect(envelopeValueAt([], 'pan', 5, 1)).toBe(1);
});

test('keeps the curve of a line that is cut several times', () => {
  const [line] = lanes;
  const [, behind] = splitEnvelope(line, 'volume', 5000);
  const [, last] = splitEnvelope(behind, 'volume', 3000);
  const [piece] = splitEnvelope(last, 'volume', 4000);
  for (const t of [0, 1234, 3999]) {
    expect(envelopeValueAt(piece, 'volume', t)).toBeCloseTo(envelopeValueAt(line, 'volume', 8000 + t), 6);
  }
});
