import { expect, test } from 'vitest';
import { expandGroups, trackClips } from './queries';
import { createClip, createSessionState, createTrack } from './records';

const clip = { trackId: 't', sourceId: 's' };

test('rounds clips to whole frames and a length of at least 1', () => {
  const { start, offset, length } = createClip({ ...clip, start: -5.4, length: 0 });
  expect([start, offset, length]).toEqual([0, 0, 1]);
  expect(createClip({ ...clip, length: 10.6 }).length).toBe(11);
});

test('resolves the outputs of a template by the names of its buses', () => {
  const bus = { type: 'bus', name: 'Voices' } as const;
  const template = [{ name: 'Host', output: 'Voices' }, { name: 'Guest', output: 'Nowhere' }, bus];
  const { tracks } = createSessionState({ template });
  expect(tracks.map(({ output }) => output)).toEqual([tracks[2].id, 'master', 'master']);
});

test('creates a master without output and sends', () => {
  const { output, sends } = createTrack({ type: 'master', output: 'master', sends: [{} as never] });
  expect([output, sends]).toEqual([null, []]);
});

test('adds the rest of a group to ids, and sorts the clips of a track by start', () => {
  const clips = [
    createClip({ ...clip, id: 'a', start: 20, length: 5, groupId: 'g' }),
    createClip({ ...clip, id: 'b', start: 10, length: 5 }),
    createClip({ ...clip, id: 'c', start: 10, length: 5, groupId: 'g' }),
  ];
  expect(expandGroups({ clips }, ['b', 'c'])).toEqual(['b', 'c', 'a']);
  expect(trackClips({ clips }, 't').map(({ id }) => id)).toEqual(['b', 'c', 'a']);
});
