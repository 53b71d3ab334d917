import { expect, test } from 'vitest';
import type { SessionState } from '../records';
import { addClips, moveClips, removeClips, updateClips } from './clips';
import { setTrackAutomation } from './envelopes';
import { setClipFade, setClipFadeMode } from './fades';
import { bringClipsToFront, groupClips, removeFromGroup, sendClipsToBack, ungroupClips } from './groups';
import { places, sessionWith } from './test-session';
import { closeGap, cutTimeFromClips, rippleDeleteClips, rippleDeleteTime } from './time';
import { deleteTracks, moveTrackBy, moveTrackTo, updateTrack } from './tracks';
import { fitClipsToSource, slipClip, splitClipsAt, trimClip, trimClipsToRange } from './trim';
import { loadVisibilityPreset, setHiddenTracks } from './visibility';

const session = sessionWith({
  first: { span: [100, 200], groupId: 'g1' },
  second: { span: [300, 400], groupId: 'g1', trackId: 'two' },
  third: { span: [500, 600], z: 4 },
  fixed: { span: [0, 50], locked: true },
  opening: { span: [0, 50], trackId: 'two' },
});

test.each<[string, (state: SessionState) => SessionState]>([
  ['moving a locked clip', (state) => moveClips(state, ['fixed'], 100)],
  ['moving a clip beyond the start', (state) => moveClips(state, ['opening'], -5)],
  ['adding no clips', (state) => addClips(state, [])],
  ['removing a clip that does not exist', (state) => removeClips(state, ['gone'])],
  ['setting the same gain', (state) => updateClips(state, ['first'], { gain: 0 })],
  ['setting the same fade', (state) => setClipFade(state, ['first'], 'in', { length: -5 })],
  ['removing a fade that does not exist', (state) => setClipFadeMode(state, ['first'], 'in', 'none')],
  ['a crossfade without an overlap', (state) => setClipFadeMode(state, ['first'], 'in', 'crossfade')],
  ['trimming a locked clip', (state) => trimClip(state, 'fixed', 'out', 20)],
  ['trimming an edge to its position', (state) => trimClip(state, 'first', 'out', 200.2)],
  ['trimming to a range around the clip', (state) => trimClipsToRange(state, ['first'], 0, 500)],
  ['slipping past the start of the source', (state) => slipClip(state, 'first', 10)],
  ['splitting at an edge', (state) => splitClipsAt(state, null, 100)],
  ['fitting clips to a longer source', (state) => fitClipsToSource(state, 'take', 1000)],
  ['cutting out a gap', (state) => cutTimeFromClips(state, 210, 290)],
  ['an empty range', (state) => rippleDeleteTime(state, 100, 100)],
  ['deleting no clips', (state) => rippleDeleteClips(state, ['gone'])],
  ['closing a gap behind the last clip', (state) => closeGap(state, 'one', 700)],
  ['grouping one clip', (state) => groupClips(state, ['first'])],
  ['ungrouping a single clip', (state) => ungroupClips(state, ['third'])],
  ['removing a clip without a group from its group', (state) => removeFromGroup(state, 'third')],
  ['renaming a track to its name', (state) => updateTrack(state, 'one', ({ name }) => ({ name }))],
  ['deleting the master', (state) => deleteTracks(state, [state.master.id])],
  ['moving the first track up', (state) => moveTrackBy(state, 'one', -1)],
  ['moving the last track down', (state) => moveTrackTo(state, 'two', 9)],
  ['clearing empty automation', (state) => setTrackAutomation(state, 'one', 'pan', [])],
  ['showing all tracks', (state) => setHiddenTracks(state, () => true)],
  ['loading a preset that does not exist', (state) => loadVisibilityPreset(state, 3)],
])('returns the same state: %s', (_, edit) => {
  expect(edit(session)).toBe(session);
});

test.each([
  ['stops a block of clips at the start', ['first', 'second'], -500, 0, ['0-100 one', '200-300 two']],
  ['stops a block of clips at the last track', ['first', 'second'], 10, 3, ['110-210 one', '310-410 two']],
  ['stops a clip at the last track', ['first'], 0, 3, ['100-200 two', '300-400 two']],
])('%s', (_, ids, frames, rows, expected) => {
  const moved = moveClips(session, ids, frames, rows);
  expect(places(session, moved).slice(0, 2)).toEqual([`first ${expected[0]}`, `second ${expected[1]}`]);
  expect(moved.clips[0].z).toBe(5);
  expect(moved.clips[2]).toBe(session.clips[2]);
});

test('moves clips past hidden tracks, and keeps those on hidden tracks there', () => {
  const tracks = ['one', 'two', 'three'].map((id) => ({ id, hidden: id === 'two' }));
  const state = sessionWith(
    { voice: { span: [0, 100] }, unseen: { span: [0, 100], trackId: 'two' } },
    tracks,
  );
  const moved = moveClips(state, ['voice', 'unseen'], 10, 1);
  expect(moved.clips.map(({ trackId, start }) => [trackId, start])).toEqual([
    ['three', 10],
    ['two', 10],
  ]);
});

test('keeps the stacking order of clips that are moved, raised or lowered together', () => {
  const state = sessionWith({
    patch: { span: [300, 400], z: 3 },
    take: { span: [0, 1000] },
    other: { span: [0, 9], z: 5 },
  });
  const both = ['patch', 'take'];
  for (const { clips } of [
    moveClips(state, both, 10),
    moveClips(state, both, 10, 0, { copy: true }),
    bringClipsToFront(state, both),
    sendClipsToBack(state, both),
  ]) {
    const [patch, take] = clips.length > 3 ? clips.slice(3) : clips;
    expect(patch.z).toBeGreaterThan(take.z);
  }
});

test('keeps z values small when clips are moved many times', () => {
  const ids = Array.from({ length: 60 }, (_, index) => `${index}`);
  const before = sessionWith(Object.fromEntries(ids.map((id) => [id, { span: [0, 100] }])));
  const after = ids.slice(1).reduce((state, id) => moveClips(state, ['0', id], 1), before);
  expect(Math.max(...after.clips.map(({ z }) => z))).toBeLessThan(200);
});

test('places copies on top, in a new group', () => {
  const copied = moveClips(session, ['first', 'second', 'third'], 1000, 0, { copy: true });
  expect(copied.clips.slice(0, 5)).toEqual(session.clips);
  const [first, second, third] = copied.clips.slice(5);
  expect(places(session, copied).slice(5)).toEqual([
    'new 1100-1200 one',
    'new 1300-1400 two',
    'new 1500-1600 one',
  ]);
  expect(first.groupId).toBe(second.groupId);
  expect([null, 'g1']).not.toContain(first.groupId);
  expect(third).toMatchObject({ groupId: null, z: 6 });
});

test('dissolves a group with only one clip left', () => {
  const three = groupClips(session, ['first', 'second', 'third']);
  const groupsOf = ({ clips }: SessionState) => clips.map(({ groupId }) => groupId !== null);
  const two = removeFromGroup(three, 'first');
  expect(groupsOf(two)).toEqual([false, true, true, false, false]);
  expect(groupsOf(removeFromGroup(two, 'second'))).toEqual([false, false, false, false, false]);
});
