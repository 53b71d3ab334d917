import { expect, test } from 'vitest';
import { fadeMode, setClipFade, setClipFadeMode } from './fades';
import { activeCrossfades, findOverlaps } from './overlaps';
import { sessionWith } from './test-session';
import { cutTimeFromClips } from './time';
import { splitClipsAt } from './trim';

const session = sessionWith({
  a: { span: [0, 100] },
  b: { span: [50, 150] },
  inside: { span: [20, 80] },
  together: { span: [0, 40] },
  muted: { span: [90, 200], mute: true },
  elsewhere: { span: [50, 150], trackId: 'two' },
});

test('finds clips that end within the next one', () => {
  expect(findOverlaps(session)).toEqual([
    { trackId: 'one', out: 'together', in: 'inside', start: 20, end: 40 },
    { trackId: 'one', out: 'a', in: 'b', start: 50, end: 100 },
    { trackId: 'one', out: 'inside', in: 'b', start: 50, end: 80 },
  ]);
});

test('lets edges override the automatic crossfades, and one edge prevent the crossfade of both', () => {
  const pair = sessionWith({ a: { span: [0, 100] }, b: { span: [50, 150] } });
  const modes = (state: typeof pair) => [
    fadeMode(state, state.clips[0], 'out'),
    fadeMode(state, state.clips[1], 'in'),
  ];
  expect(modes(pair)).toEqual(['crossfade', 'crossfade']);
  const refused = setClipFadeMode(pair, ['b'], 'in', 'fade');
  expect(modes(refused)).toEqual(['none', 'fade']);
  expect(refused.clips[0]).toBe(pair.clips[0]);
  const manual = { ...refused, autoCrossfade: false };
  expect(activeCrossfades(setClipFadeMode(manual, ['a'], 'out', 'crossfade'))).toHaveLength(1);
  const half = setClipFadeMode({ ...pair, autoCrossfade: false }, ['b'], 'in', 'crossfade');
  expect(half.clips.map(({ fadeIn, fadeOut }) => [fadeIn.xf, fadeOut.xf])).toEqual([
    [undefined, true],
    [true, undefined],
  ]);
  expect(modes(setClipFadeMode(half, ['a'], 'out', 'none'))).toEqual(['none', 'none']);
});

test.each([
  [96000, 24000],
  [4000, 1000],
])('gives a clip of %i frames a fade of %i by default', (length, expected) => {
  const state = setClipFadeMode(sessionWith({ clip: { span: [0, length] } }), ['clip'], 'out', 'fade');
  expect(state.clips[0].fadeOut).toEqual({ length: expected, curve: 0 });
});

test('limits a fade to its clip', () => {
  const lengthOf = (length: number) =>
    setClipFade(session, ['a'], 'in', { length, curve: 0.5 }).clips[0].fadeIn;
  expect([500, 12.4, -5].map(lengthOf)).toEqual([100, 12, 0].map((length) => ({ length, curve: 0.5 })));
});

test('crossfades clips on request after a cut has prevented it', () => {
  const session = sessionWith({ under: { span: [0, 300] }, over: { span: [100, 200], z: 1 } });
  const cut = cutTimeFromClips(session, 150, 300, { ids: ['under'] });
  expect(activeCrossfades(cut)).toEqual([]);
  const asked = setClipFadeMode(cut, ['over'], 'in', 'crossfade');
  expect(activeCrossfades(asked)).toMatchObject([{ out: 'under', in: 'over', start: 100, end: 150 }]);
});

test('keeps a piece within a crossfade when its own fade changes', () => {
  const session = sessionWith({ a: { span: [0, 100] }, b: { span: [50, 150] } });
  const split = splitClipsAt(session, ['a'], 70);
  const faded = setClipFade(split, [split.clips[1].id], 'out', { length: 5 });
  expect(activeCrossfades(faded)).toEqual(activeCrossfades(split));
  expect(activeCrossfades(faded)).toHaveLength(2);
});

test('removes and restores the crossfade of a clip that was split within it', () => {
  const split = splitClipsAt(sessionWith({ a: { span: [0, 100] }, b: { span: [50, 150] } }), ['b'], 70);
  const left = setClipFadeMode(split, ['b'], 'in', 'none');
  expect(activeCrossfades(left)).toEqual([]);
  expect(activeCrossfades(setClipFadeMode(left, ['b'], 'in', 'crossfade'))).toEqual(activeCrossfades(split));
});
