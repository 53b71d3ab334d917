import { expect, test } from 'vitest';
import { convertChannelCount } from './channels';
import { amplify, crossfadeEditBoundaries, fade, processRange, reverse } from './processing';
import { blockFrames } from './samples';
import { createState, samplesOf } from './test-audio';

const constant = (length: number, value: number) => Array<number>(length).fill(value);

test('processes a range of the enabled channels, and returns the same state for an empty range', async () => {
  const state = createState([1, 2, 3, 4], [5, 6, 7, 8]);
  expect(samplesOf(await processRange(state, 1, 4, reverse, [true, false]))).toEqual([
    [1, 4, 3, 2],
    [5, 6, 7, 8],
  ]);
  expect(await processRange(state, 2, 1, amplify(5))).toBe(state);
  expect(crossfadeEditBoundaries(state, state, 0, 3, Number.NaN)).toBe(state);
  expect(await convertChannelCount(state, 2)).toBe(state);
});

test('processes a range across several blocks continuously', async () => {
  const length = 2 * blockFrames + 100;
  const state = createState(Array.from({ length }, (_, i) => i));
  const [reversed] = (await processRange(state, 10, length, reverse)).channels;
  for (const frame of [10, blockFrames, 2 * blockFrames + 50, length - 1]) {
    expect(reversed.toArray(frame, frame + 1)[0]).toBe(length - 1 - (frame - 10));
  }
  const [faded] = (await processRange(createState(constant(length, 1)), 0, length, fade('in'))).channels;
  expect(faded.toArray(blockFrames, blockFrames + 1)[0]).toBeCloseTo(blockFrames / (length - 1), 6);
});

test('a fade reaches full level on its last frame', async () => {
  const state = createState(constant(6, 0.5));
  expect(samplesOf(await processRange(state, 0, 5, fade('in')))).toEqual([[0, 0.125, 0.25, 0.375, 0.5, 0.5]]);
  expect(samplesOf(await processRange(state, 1, 6, fade('out')))).toEqual([
    [0.5, 0.5, 0.375, 0.25, 0.125, 0],
  ]);
  expect(samplesOf(await processRange(state, 0, 1, fade('in')))[0][0]).toBe(0.5);
});

test('crossfades at the edges of a processed range, but not at the ends of the file', () => {
  const before = createState(constant(8, 0), constant(8, 0));
  const after = { ...before, channels: [before.channels[0], ...createState(constant(8, 1)).channels] };
  const faded = crossfadeEditBoundaries(before, after, 2, 8, 2);
  expect(faded.channels[0]).toBe(before.channels[0]);
  expect(samplesOf(faded)[1]).toEqual([1, 1, 0.25, 0.75, 1, 1, 1, 1]);
});

test('fades in the tail of effects after a range, also just before the end of the file', () => {
  const before = createState(constant(8, 0));
  const after = createState(constant(8, 1));
  expect(samplesOf(crossfadeEditBoundaries(before, after, 0, 4, 2))).toEqual([
    [1, 1, 0.75, 0.25, 0.25, 0.75, 1, 1],
  ]);
  expect(samplesOf(crossfadeEditBoundaries(before, after, 0, 7, 2))).toEqual([
    [1, 1, 1, 1, 1, 0.75, 0.25, 0.5],
  ]);
});

test('converts the number of channels: averages to mono, drops surplus channels, or repeats the last one', async () => {
  const state = createState([1, 2], [3, 4], [8, 0]);
  expect(samplesOf(await convertChannelCount(state, 1))).toEqual([[4, 2]]);
  expect((await convertChannelCount(state, 2)).channels).toEqual(state.channels.slice(0, 2));
  expect(samplesOf(await convertChannelCount(createState([1, 2]), 2))).toEqual([
    [1, 2],
    [1, 2],
  ]);
});
