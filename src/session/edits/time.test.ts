import { expect, test } from 'vitest';
import type { SessionState } from '../records';
import { updateClips } from './clips';
import { places, sessionWith } from './test-session';
import {
  closeGap,
  cutTimeFromClips,
  gapAt,
  rippleDeleteClips,
  rippleDeleteTime,
  type TimeScope,
} from './time';

const session = {
  ...sessionWith({
    head: { span: [0, 100] },
    long: { span: [100, 500] },
    later: { span: [600, 700], locked: true },
    other: { span: [250, 700], trackId: 'two' },
  }),
  markers: [{ id: 'm', name: '', start: 400, duration: 0, type: 'cue' as const, description: '' }],
};

test('cuts a range out of clips, and keeps the id for the first remaining piece', () => {
  expect(places(session, cutTimeFromClips(session, 200, 300))).toEqual([
    'head 0-100 one',
    'long 100-200 one',
    'new 300-500 one',
    'later 600-700 one',
    'other 300-700 two',
  ]);
  expect(places(session, cutTimeFromClips(session, 0, 200, { trackIds: ['one'] }))[0]).toBe(
    'long 200-500 one',
  );
});

test.each<[string, TimeScope | undefined, string[], number]>([
  [
    'moves everything up',
    undefined,
    ['head 0-100 one', 'long 100-200 one', 'new 200-400 one', 'later 500-600 one', 'other 200-600 two'],
    300,
  ],
  [
    'moves one track up',
    { trackIds: ['two'] },
    ['head 0-100 one', 'long 100-500 one', 'later 600-700 one', 'other 200-600 two'],
    400,
  ],
  [
    'moves only the cut clip up',
    { ids: ['long'] },
    ['head 0-100 one', 'long 100-200 one', 'new 200-400 one', 'later 600-700 one', 'other 250-700 two'],
    400,
  ],
])('deleting a range %s', (_, scope, expected, marker) => {
  const edited = rippleDeleteTime(session, 200, 300, scope);
  expect(places(session, edited)).toEqual(expected);
  expect(edited.markers[0].start).toBe(marker);
});

test('deletes time from automation, but not if clips of the track stay', () => {
  const volume = [100, 250, 400].map((t) => ({ t, v: t === 250 ? -96 : -6 }));
  const automation = { volume, pan: [] };
  const tracks = session.tracks.map((track) => ({ ...track, automation }));
  const automated = { ...session, tracks, master: { ...session.master, automation } };
  const points = (state: SessionState) =>
    [...state.tracks, state.master].map((track) => track.automation.volume.map(({ t }) => t).join(' '));
  const [before, after] = ['100 250 400', '100 200 200 300'];
  expect(points(rippleDeleteTime(automated, 200, 300))).toEqual([after, after, after]);
  expect(points(rippleDeleteTime(automated, 200, 300, { trackIds: ['two'] }))).toEqual([
    before,
    after,
    before,
  ]);
  expect(points(rippleDeleteTime(automated, 200, 300, { ids: ['long'] }))).toEqual([before, before, before]);
  expect(points(rippleDeleteTime(automated, 200, 300, { ids: ['other'] }))).toEqual([before, after, before]);
  const muted = updateClips(automated, ['later'], { mute: true });
  expect(points(rippleDeleteTime(muted, 200, 300, { ids: ['long'] }))).toEqual([after, before, before]);
  expect(points(rippleDeleteTime(automated, 0, 100))).toEqual(Array(3).fill('0 150 300'));
  expect(points(rippleDeleteTime(automated, 500, 600))).toEqual([before, before, before]);
});

test.each<[string, Record<string, [number, number]>, string[], string[]]>([
  ['side by side', { a: [0, 10], b: [10, 20], c: [20, 30] }, ['a', 'b'], ['c 0-10 one']],
  [
    'that crossfade',
    { a: [0, 100], b: [80, 200], c: [180, 300], d: [300, 400] },
    ['b'],
    ['a 0-100 one', 'c 80-200 one', 'd 200-300 one'],
  ],
  ['before a gap', { a: [0, 100], b: [150, 200] }, ['a'], ['b 50-100 one']],
])('moves later clips up when clips %s are deleted', (_, spans, ids, expected) => {
  const clips = Object.entries(spans).map(([id, span]) => [id, { span }] as const);
  const state = sessionWith(Object.fromEntries(clips));
  expect(places(state, rippleDeleteClips(state, ids))).toEqual(expected);
});

test('keeps locked clips in place when an earlier clip is deleted', () => {
  expect(places(session, rippleDeleteClips(session, ['long']))).toContain('later 600-700 one');
});

test('finds and closes the gap around a frame', () => {
  expect([50, 500, 599, 700].map((frame) => gapAt(session, 'one', frame))).toEqual([
    null,
    [500, 600],
    [500, 600],
    null,
  ]);
  expect(gapAt(session, 'two', 20)).toEqual([0, 250]);
  expect(places(session, closeGap(session, 'one', 550))).toContain('later 500-600 one');
});
