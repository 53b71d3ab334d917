import { expect, test } from 'vitest';
import { createMarker } from '../core/documents/markers';
import { cropToRange, deleteRange, extractRange, insertAt, insertSilence, replaceRange } from './edits';
import { mixPaste } from './mix-paste';
import { type AudioState, stateLength } from './state';
import { createState, samplesOf } from './test-audio';

/** Sample i is i / 131072, so that all sums are exact. */
const ramp = createState(Array.from({ length: 96000 }, (_, i) => i / 131072));
const rampAt = (state: AudioState, frame: number) => state.channels[0].toArray(frame, frame + 1)[0] * 131072;

test('a crossfade at the joint of a deletion does not change the length', () => {
  const hard = deleteRange(ramp, 1000, 2000);
  expect(stateLength(hard)).toBe(95000);
  expect([999, 1000].map((frame) => rampAt(hard, frame))).toEqual([999, 2000]);
  const smooth = deleteRange(ramp, 1000, 2000, null, { smooth: 96 });
  expect(stateLength(smooth)).toBe(95000);
  const expected = [951, 957.208, 1493.792, 1505.208, 2041.792, 2048];
  for (const [i, frame] of [951, 952, 999, 1000, 1047, 1048].entries()) {
    expect(rampAt(smooth, frame)).toBeCloseTo(expected[i], 2);
  }
});

test('the crossfade is limited to the audio on either side', () => {
  const state = createState([0, 1, 2, 3, 4, 5, 6, 7]);
  expect(samplesOf(deleteRange(state, 0, 3, null, { smooth: 100 }))).toEqual([[3, 4, 5, 6, 7]]);
  expect(samplesOf(deleteRange(state, 1, 4, null, { smooth: 100 }))).toEqual([[0.75, 3.25, 5, 6, 7]]);
});

test('with a channel off, deleting silences the others, and inserting overwrites them up to the end', () => {
  const state = { ...createState([1, 2, 3, 4], [5, 6, 7, 8]), markers: [createMarker({ start: 2 })] };
  const right = [false, true];
  const deleted = deleteRange(state, 1, 3, right, { smooth: 2 });
  expect(samplesOf(deleted)).toEqual([
    [1, 2, 3, 4],
    [5, 0, 0, 8],
  ]);
  expect(deleted.channels[0]).toBe(state.channels[0]);
  const inserted = insertAt(state, 3, createState([9, 9, 9]), right);
  expect(samplesOf(inserted)).toEqual([
    [1, 2, 3, 4],
    [5, 6, 7, 9],
  ]);
  expect(samplesOf(replaceRange(state, 0, 3, createState([9]), right))[1]).toEqual([9, 0, 0, 8]);
  expect([deleted.markers, inserted.markers]).toEqual([state.markers, state.markers]);
});

test('audio from some channels of 5.1 is pasted into the same number of enabled channels, in order', async () => {
  const surround = createState(...[1, 2, 3, 4, 5, 6].map((speaker) => [speaker]));
  const [front, back] = [
    [false, true, true, false, false, false],
    [false, false, false, false, true, true],
  ];
  const clip = extractRange(surround, 0, 1, front);
  const pasted = (mask: boolean[]) => samplesOf(replaceRange(surround, 0, 1, clip, mask)).flat();
  expect(pasted(front)).toEqual([1, 2, 3, 4, 5, 6]);
  expect(pasted(back)).toEqual([1, 2, 3, 4, 2, 3]);
  const mixed = await mixPaste(surround, 0, clip, { type: 'overlap', mask: back });
  expect(samplesOf(mixed).flat()).toEqual([1, 2, 3, 4, 7, 9]);
});

test('an edit of an empty range returns the same state', () => {
  const state = createState([1, 2, 3], [1, 2, 3]);
  const edits = [
    deleteRange(state, 2, 2),
    deleteRange(state, 7, 9, [true, false]),
    insertAt(state, 1, createState([])),
    insertAt(state, 3, createState([4]), [true, false]),
  ];
  for (const edited of edits) expect(edited).toBe(state);
});

test('the time reference follows edits at the start of a recording', () => {
  const recorded = { ...createState([1, 2, 3, 4]), meta: { bextTimeRef: '48000' } };
  const cut = deleteRange(recorded, 0, 3);
  const head = extractRange(recorded, 0, 3);
  const empty = deleteRange(recorded, 0, 4);
  const states = {
    cut,
    pastedBack: insertAt(cut, 0, head),
    slated: insertAt(recorded, 0, createState([9, 9])),
    cutInside: deleteRange(recorded, 1, 3),
    appended: insertAt(recorded, 4, head),
    stretched: replaceRange(recorded, 0, 4, createState([1, 1, 2, 2, 3, 3, 4, 4])),
    refilled: insertAt(empty, 0, head),
    beforeMidnight: insertAt({ ...recorded, meta: { bextTimeRef: '1' } }, 0, head),
    stemFromZero: replaceRange({ ...recorded, meta: { bextTimeRef: '0' } }, 0, 2, head),
  };
  const times = Object.entries(states).map(([name, { meta }]) => [name, meta.bextTimeRef]);
  expect(Object.fromEntries(times)).toEqual({
    cut: '48003',
    pastedBack: '48000',
    slated: '47998',
    cutInside: '48000',
    appended: '48000',
    stretched: '48000',
    refilled: '48000',
    beforeMidnight: '0',
    stemFromZero: '0',
  });
});

test('inserts, crops and copies ranges', () => {
  const state = createState([1, 2, 3, 4], [5, 6, 7, 8]);
  expect(samplesOf(insertAt(state, 1, createState([9])))).toEqual([
    [1, 9, 2, 3, 4],
    [5, 9, 6, 7, 8],
  ]);
  expect(samplesOf(insertSilence(state, 99, 1))[0]).toEqual([1, 2, 3, 4, 0]);
  const recorded = { ...state, meta: { bextTimeRef: '48000' } };
  const cropped = cropToRange(recorded, 1, 3);
  expect([samplesOf(cropped)[0], cropped.meta.bextTimeRef]).toEqual([[2, 3], '48001']);
  expect(cropToRange(recorded, 0, 4)).toBe(recorded);
  expect(samplesOf(extractRange(state, 2, 4, [false, true]))).toEqual([[7, 8]]);
});
