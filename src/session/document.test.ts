import { expect, test } from 'vitest';
import { SessionDocument } from './document';
import { removeClips } from './edits/clips';
import { sessionWith } from './edits/test-session';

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
