import { expect, test } from 'vitest';
import { activeCrossfades } from '../edits/overlaps';
import { sessionWith } from '../edits/test-session';
import { splitClipsAt } from '../edits/trim';
import type { Clip } from '../records';
import { remixClip, splitRemixedClips, unremixClips } from './edits';
import { remixSeamPositions, remixSourceKey } from './settings';

const segments = [[0, 96000], [48000, 144000], [200000, 240000]] as const; // biome-ignore format: pairs
const settings = { target: 230000, edit: 0.5, balance: 0.5, maxJump: 0, xfade: 576 };

function remixed(clip: Partial<Clip> = {}) {
  const state = sessionWith({ drums: { span: [1000, 101000], name: 'Drums', ...clip } });
  return { ...state, clips: [remixClip(state.clips[0], settings, { segments, bpm: 120 }, 'remix')] };
}

test('derives the id of a remix from its segments and its crossfade', () => {
  expect(remixSourceKey('S', segments.slice(0, 2), 576)).toBe('S~remix~2~19ls7t2');
});

test('remixes a clip, remixes its original again, and restores it', () => {
  const before = sessionWith({ drums: { span: [1000, 101000], offset: 500, loop: true } });
  const once = remixed({ offset: 500, loop: true });
  const [clip] = once.clips;
  expect(clip).toMatchObject({ sourceId: 'remix', start: 1000, offset: 0, length: 232000 });
  expect(remixSeamPositions(clip)).toEqual([96000, 192000]);
  const [again] = [remixClip(clip, settings, { segments: [[500, 9000]], bpm: 120 }, 'other')];
  expect(again.remix).toMatchObject({ sourceId: 'take', offset: 500, length: 100000 });
  const [back] = unremixClips({ ...once, clips: [again] }, ['drums']).clips;
  expect({ ...back, name: '' }).toEqual({ ...before.clips[0], name: '' });
  expect(unremixClips(before, ['drums'])).toBe(before);
});

test('restores a part of the music for each piece of a split remix', () => {
  const state = splitClipsAt(remixed(), null, 1000 + 110000);
  const ids = state.clips.map(({ id }) => id);
  expect(unremixClips(state, ids).clips).toMatchObject([
    { start: 1000, offset: 0, length: 100000 },
    { start: 111000, offset: 62000, length: 38000 },
  ]);
});

test('splits a remix into clips that crossfade at its joins', () => {
  const state = remixed({ volumeEnv: [{ t: 0, v: 0 }, { t: 100000, v: -10 }] }); // biome-ignore format: a line
  const trimmed = { ...state, clips: state.clips.map((clip) => ({ ...clip, offset: 6000, length: 200000 })) };
  const split = splitRemixedClips(trimmed, ['drums'], () => 240000);
  const places = split.state.clips.map(({ name, start, offset, length }) => [name, start, offset, length]);
  expect(places).toEqual([
    ['Drums 1', 1000, 6000, 90288],
    ['Drums 2', 1000 + 90000 - 288, 48000 - 288, 96576],
    ['Drums 3', 1000 + 186000 - 288, 200000 - 288, 14288],
  ]);
  expect(split.made[0]).toBe('drums');
  expect(activeCrossfades({ ...split.state, autoCrossfade: false })).toHaveLength(2);
  const points = split.state.clips[1].volumeEnv.slice(0, 3).map(({ t, v }) => [t, Number(v.toFixed(1))]);
  expect(points).toEqual([[0, -8.9], [288, -8.9], [10288, -10]]); // biome-ignore format: a line
});
