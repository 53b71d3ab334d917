import { expect, test } from 'vitest';
import { createTrackSend, trackColors } from '../records';
import { setTrackSend, wouldFeedBack } from './routing';
import { sessionWith } from './test-session';
import {
  addTrack,
  deleteEmptyTracks,
  deleteTracks,
  duplicateTrack,
  insertTrack,
  moveTrackTo,
} from './tracks';
import {
  loadVisibilityPreset,
  normalizeVisibilityPresets,
  saveVisibilityPreset,
  setTrackHidden,
} from './visibility';

const session = sessionWith(
  { clip: { span: [0, 100], groupId: 'g', z: 3 }, other: { span: [50, 90], trackId: 'voice' } },
  [
    { id: 'one', name: 'Track 1' },
    { id: 'voice', name: 'Track 2', output: 'a', sends: [createTrackSend({ target: 'b' })] },
    { id: 'a', type: 'bus', name: 'Bus A', output: 'b' },
    { id: 'b', type: 'bus', name: 'Bus B' },
  ],
);

const names = ({ tracks }: typeof session) => tracks.map(({ name }) => name);

test('adds a track with the first free name and the next color, below the given one', () => {
  const { track, state } = addTrack(session, { afterId: 'one' });
  expect(names(state)).toEqual(['Track 1', 'Track 3', 'Track 2', 'Bus A', 'Bus B']);
  expect(track.color).toBe(trackColors[4]);
  expect(addTrack(state, { type: 'bus', channels: 6 }).track).toMatchObject({ name: 'Bus C', channels: 6 });
});

test('routes tracks to the master and clears sends when their bus is deleted', () => {
  const [, voice, a] = deleteTracks(session, ['b']).tracks;
  expect(voice.sends[0]).toEqual({ ...session.tracks[1].sends[0], target: null });
  expect([voice.output, a.output]).toEqual(['a', 'master']);
  const left = deleteTracks(session, ['one', 'a']);
  expect(left.clips).toEqual([session.clips[1]]);
  expect(left.tracks[0].output).toBe('master');
});

test('duplicates a track with its clips, but without their groups', () => {
  const state = duplicateTrack(session, 'one');
  const copy = state.tracks[1];
  expect(copy.name).toBe('Track 1 Copy');
  expect(state.clips).toHaveLength(3);
  expect(state.clips[2]).toEqual({
    ...session.clips[0],
    id: state.clips[2].id,
    trackId: copy.id,
    groupId: null,
  });
  expect(new Set([copy.id, state.clips[2].id, 'one', 'clip']).size).toBe(4);
});

test('deletes empty tracks but no buses, and limits the index of a moved track', () => {
  const { track, state } = addTrack(session);
  expect(deleteEmptyTracks(state)).toEqual(session);
  expect(names(moveTrackTo(state, track.id, -3))[0]).toBe(track.name);
  expect(names(insertTrack(session, track, 99)).at(-1)).toBe(track.name);
});

test.each([
  ['b', 'a', true],
  ['a', 'b', false],
  ['a', 'a', true],
  ['b', 'master', false],
  ['b', null, false],
])('detects feedback from %s to %s: %s', (track, target, expected) => {
  expect(wouldFeedBack(session, track, target)).toBe(expected);
});

test('detects feedback through sends, and terminates with cycles', () => {
  const looped = setTrackSend(setTrackSend(session, 'b', 2, { target: 'a' }), 'a', 0, { target: 'b' });
  expect(looped.tracks[3].sends.map(({ target }) => target)).toEqual([null, null, 'a']);
  expect(wouldFeedBack(looped, 'a', 'b')).toBe(true);
  expect(wouldFeedBack(looped, 'one', 'b')).toBe(false);
});

test('restores the hidden tracks of a preset, and skips deleted ones', () => {
  const stored = saveVisibilityPreset(setTrackHidden(session, 'voice', true), 3);
  const shown = setTrackHidden(setTrackHidden(stored, 'voice', false), 'one', true);
  expect(loadVisibilityPreset(shown, 3).tracks.map(({ hidden }) => hidden)).toEqual([
    false,
    true,
    false,
    false,
  ]);
  const read = {
    3: { hidden: ['voice', 'gone', 7] },
    4: 'all',
    10: { hidden: [] },
    constructor: { hidden: [] },
  };
  expect(normalizeVisibilityPresets(read, new Set(['voice']))).toEqual({ 3: { hidden: ['voice'] } });
  expect(normalizeVisibilityPresets(null, new Set())).toEqual({});
});
