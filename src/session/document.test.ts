import { expect, test } from 'vitest';
import { SessionDocument } from './document';
import { removeClips } from './edits/clips';
import { sessionWith } from './edits/test-session';
import { createVideoClip, setVideoClip } from './video';

test('undo selects the clips that it brings back, and leaves the selection alone otherwise', () => {
  const state = sessionWith({ intro: { span: [0, 100] }, voice: { span: [100, 200] } });
  const session = new SessionDocument({ state });
  session.apply('Delete', removeClips(state, ['voice']));
  session.selectClips(['intro']);
  session.apply('Change Tempo', { ...session.state, tempo: 90 });
  session.history.undo();
  expect([...session.selectedClips]).toEqual(['intro']);
  session.history.undo();
  expect([...session.selectedClips]).toEqual(['voice']);
  session.history.redo();
  expect([...session.selectedClips]).toEqual([]);
});

test('a session is shown and played to the end of its picture', () => {
  const state = sessionWith({ intro: { span: [0, 100] } });
  const film = createVideoClip({ sourceId: 'film', length: 9_000_000 });
  const session = new SessionDocument({ state: setVideoClip(state, film) });
  expect([session.length, session.fullSpan, session.playedLength]).toEqual([100, 9_450_000, 9_000_000]);
});
