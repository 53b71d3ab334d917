import { expect, test } from 'vitest';
import { SampleChannel } from './samples';
import { findZeroCrossing } from './zero-crossings';

const length = 20000;
const channel = (sign: (frame: number) => number) =>
  SampleChannel.fromSamples(Float32Array.from({ length }, (_, i) => sign(i)));
/** The left side turns negative at 9000, the right one positive at 12000. */
const state = {
  sampleRate: 48000,
  channels: [channel((i) => (i < 9000 ? 1 : -1)), channel((i) => (i < 12000 ? -1 : 1))],
  markers: [],
  meta: {},
};

test('finds the nearest zero crossing of the enabled channels at any distance', () => {
  const find = (from: number, direction: 1 | -1, mask?: boolean[]) =>
    findZeroCrossing(state, from, direction, mask);
  expect([find(0, 1), find(9000, 1), find(length, -1), find(12000, -1)]).toEqual([9000, 12000, 12000, 9000]);
  expect(find(0, 1, [false, true])).toBe(12000);
  expect([find(12000, 1), find(9000, -1), find(100, 1, [false, false])]).toEqual([12000, 9000, 100]);
});
