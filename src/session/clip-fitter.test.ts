import { expect, test } from 'vitest';
import { ClipFitter } from './clip-fitter';
import { moveClips, removeClips, updateClips } from './edits/clips';
import { sessionWith } from './edits/test-session';
import { splitClipsAt } from './edits/trim';
import type { SessionState } from './records';

const played = ({ clips }: SessionState) => clips.map(({ start, offset, length }) => [start, offset, length]);

test('restores the end of a shortened clip, even after splits', () => {
  const session = sessionWith({ take: { span: [100, 1100], fadeOut: { length: 50, curve: 0 } } });
  const fitter = new ClipFitter();
  let state = fitter.fit(session, session.clips[0].sourceId, 400);
  for (const frame of [300, 400]) state = splitClipsAt(state, null, frame);
  const last = state.clips.at(-1)!;
  state = updateClips(state, [last.id], { start: 5000 });
  expect(played(state)).toEqual([
    [100, 0, 200],
    [300, 200, 100],
    [5000, 300, 100],
  ]);
  const whole = fitter.fit(state, last.sourceId, 1000);
  expect(played(whole)).toEqual([
    [100, 0, 200],
    [300, 200, 100],
    [5000, 300, 700],
  ]);
  expect(whole.clips.at(-1)!.fadeOut.length).toBe(50);

  // A trimmed end is intended, so it stays.
  const trimmed = updateClips(state, [last.id], { length: 90 });
  expect(fitter.fit(trimmed, last.sourceId, 1000)).toBe(trimmed);
});

test('restores the pieces of a split clip and of its copy', () => {
  const song = splitClipsAt(sessionWith({ song: { span: [0, 1000] } }), null, 700);
  const ids = song.clips.map(({ id }) => id);
  const copied = removeClips(moveClips(song, ids, 2000, 0, { copy: true }), ['song']);
  const fitter = new ClipFitter();
  const cut = splitClipsAt(fitter.fit(copied, 'take', 600), null, 2300);
  expect(played(fitter.fit(cut, 'take', 1000))).toEqual([
    [700, 700, 300],
    [2000, 0, 300],
    [2300, 300, 400],
    [2700, 700, 300],
  ]);
});
