import { expect, test } from 'vitest';
import { sessionWith } from '../edits/test-session';
import type { Clip } from '../records';
import { type StretchPatch, stretchClips } from './edits';
import { derivedStretchKey, stretchSettings, unstretchedSpan } from './settings';

function stretch(clip: Partial<Clip>, ...patches: StretchPatch[]) {
  const state = sessionWith({ a: { span: [1000, 49000], ...clip } });
  const stretched = patches.reduce(
    (last, patch) => stretchClips(last, ['a'], patch, derivedStretchKey),
    state,
  );
  return { state, stretched, clip: stretched.clips[0] };
}

test('scales a clip from one ratio to the next, and restores it', () => {
  const fadeIn = { length: 12000, curve: 0 };
  const patches: StretchPatch[] = [{ mode: 'realtime', ratio: 1.5 }, { ratio: 2 }];
  const { state, clip, stretched } = stretch({ offset: 4800, fadeIn }, ...patches);
  expect(clip).toMatchObject({ length: 96000, offset: 9600, fadeIn: { length: 24000 } });
  expect(clip.sourceId).toBe('take~x2.000000~p0~f0~rt');
  expect(unstretchedSpan(clip)).toEqual({ sourceId: 'take', offset: 4800, length: 48000 });
  expect(stretchClips(stretched, ['a'], { ratio: 2 }, derivedStretchKey)).toBe(stretched);
  expect(stretchClips(stretched, ['a'], { mode: 'off' }, derivedStretchKey).clips).toEqual(state.clips);
});

test.each([
  ['keep the first of several points at one frame', 0.1, [10, 11, 50], [1, 5]],
  ['round half frames up', 0.5, [0, 100, 101], [0, 50, 51]],
  ['keep the last point', 0.1, [10, 11], [1, 1]],
])('stretched envelopes %s', (_, ratio, before, after) => {
  const volumeEnv = before.map((t) => ({ t, v: 0 }));
  const { clip } = stretch({ volumeEnv }, { mode: 'rendered', ratio });
  expect(clip.volumeEnv.map(({ t }) => t)).toEqual(after);
});

test('changes the pitch of a locked clip, but neither its length nor its position', () => {
  const stretched = { mode: 'realtime', ratio: 2, semitones: 0, formants: false, sourceId: 'take' } as const;
  const patch = { mode: 'rendered', ratio: 3, start: 0, semitones: 3 } as const;
  const { clip } = stretch({ locked: true, stretch: stretched }, patch);
  expect(clip).toMatchObject({ start: 1000, length: 48000, stretch: { ratio: 2, semitones: 3 } });
  const { state, stretched: same } = stretch({ locked: true, stretch: stretched }, { mode: 'off' });
  expect(same).toBe(state);
});

test('limits stored settings to their ranges', () => {
  const stored = { mode: 'rendered', ratio: 25, semitones: 2.6, formants: 1, sourceId: 'take' };
  const { clip } = stretch({ stretch: stored as never });
  expect(stretchSettings(clip)).toMatchObject({ ratio: 10, semitones: 3, formants: false });
});
