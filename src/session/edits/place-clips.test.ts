import { expect, test } from 'vitest';
import { createClip, type Track } from '../records';
import { placeClips } from './place-clips';
import { sessionWith } from './test-session';

const one: Partial<Track> = { id: 'one' };
const two: Partial<Track> = { id: 'two' };
const six: Partial<Track> = { id: 'six', channels: 6 };
const bus: Partial<Track> = { id: 'bus', type: 'bus' };

/** The first track has a clip. New tracks are identified by their index. */
test.each<[string, Partial<Track>[], number[], { row: number; avoidsOverlap: boolean }, (string | number)[]]>(
  [
    ['on the given track', [one, two], [2, 2], { row: 0, avoidsOverlap: false }, ['one', 'two']],
    ['where none overlaps another one', [one, two], [2, 2], { row: 0, avoidsOverlap: true }, ['two', 2]],
    ['on new tracks above the buses', [one, bus], [1, 2], { row: -1, avoidsOverlap: true }, [1, 2]],
    ['with all six channels', [one, six], [6, 2, 6], { row: 0, avoidsOverlap: false }, ['six', 2, 3]],
    ['with all six channels on a new track', [one], [6, 2], { row: 0, avoidsOverlap: false }, [1, 2]],
  ],
)('places clips %s', (_, tracks, channels, place, expected) => {
  const stereo = sessionWith({ there: { span: [0, 200] } }, tracks);
  const before = { ...stereo, master: { ...stereo.master, channels: 6 } as Track };
  const arriving = channels.map((count, trackOffset) => ({
    ...createClip({ trackId: '', sourceId: 'take', length: 100 }),
    trackOffset,
    channels: count,
  }));
  const { state, clips } = placeClips(before, arriving, { at: 50, aboveBuses: true, ...place });
  const known = new Set(before.tracks.map(({ id }) => id));
  const names = clips.map(({ trackId }) =>
    known.has(trackId) ? trackId : state.tracks.findIndex(({ id }) => id === trackId),
  );
  expect(names).toEqual(expected);
});
