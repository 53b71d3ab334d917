import { expect, test } from 'vitest';
import { SessionDocument } from './document';
import { removeClips } from './edits/clips';
import { sessionWith } from './edits/test-session';
import { rippleDeleteTime } from './edits/time';
import { updateTrack } from './edits/tracks';
import { createVideoClip, setVideoClip } from './video';

test('restores the selected clips on undo, unless the step did not change them', () => {
  const state = sessionWith({ intro: { span: [0, 100] }, voice: { span: [100, 200] } });
  const session = new SessionDocument({ state });
  session.selectClips(['voice']);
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

test('stores the clip selection only for steps that change it', () => {
  const state = sessionWith({ intro: { span: [0, 100] }, voice: { span: [100, 200] } });
  const session = new SessionDocument({ state });
  session.selectClips(['intro', 'voice']);
  session.apply('Change Tempo', { ...state, tempo: 90 }, { clips: ['voice', 'intro'] });
  session.apply('Delete', removeClips(session.state, ['voice']));
  session.apply('Change Tempo', { ...session.state, tempo: 80 });
  expect(session.history.entries.map(({ selectionChange }) => Boolean(selectionChange))).toEqual([
    false,
    false,
    true,
    false,
  ]);
});

test('selects the restored time on undo', () => {
  const state = sessionWith({ intro: { span: [0, 100] }, voice: { span: [100, 200] } });
  const session = new SessionDocument({ state });
  const selected = () => [session.selection.start, session.selection.end, ...session.selection.tracks];
  session.setSelection(20, 60, { tracks: ['one'] });
  const placement = { selection: { start: 20, end: 20 } };
  session.apply('Ripple Delete', rippleDeleteTime(state, 20, 60), placement);
  session.setSelection(70, 90);
  session.amendView((shown) => updateTrack(shown, 'one', { height: 200 }));
  session.history.undo();
  expect(selected()).toEqual([20, 60, 'one']);
  session.history.redo();
  expect(selected()).toEqual([20, 20, 'one']);
});

test('includes the video in the displayed and the played length', () => {
  const state = sessionWith({ intro: { span: [0, 100] } });
  const film = createVideoClip({ sourceId: 'film', length: 9_000_000 });
  const session = new SessionDocument({ state: setVideoClip(state, film) });
  expect([session.length, session.fullViewLength, session.playedLength]).toEqual([100, 9_450_000, 9_000_000]);
});
