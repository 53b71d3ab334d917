import { expect, onTestFinished, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { buildElement } from '../../core/ui/element';
import type { SessionDocument } from '../../session/document';
import { showSession } from '../test-session';

const names = ({ state }: SessionDocument) => state.tracks.map(({ name }) => name);
const hidden = ({ state }: SessionDocument) =>
  state.tracks.filter((track) => track.hidden).map(({ name }) => name);
const selectTrack = (session: SessionDocument, name: string) =>
  session.selectTrack(session.state.tracks.find((track) => track.name === name)!.id);

test('adds tracks below the selected one, and selects the next track after a deletion', async () => {
  const { app, session } = await showSession();
  selectTrack(session, 'Track 2');
  await app.commands.run('mt.addStereo');
  expect(names(session)[2]).toBe('Track 7');
  expect(session.trackSelection).toMatchObject({ name: 'Track 7', color: '#d16fa8' });
  await app.commands.run('mt.deleteTrack');
  expect(session.trackSelection!.name).toBe('Track 3');

  const adding = app.commands.run('mt.addTracks');
  await page.getByLabelText('Add:').fill('3');
  await page.getByLabelText('Type:').selectOptions('5.1 Bus Track');
  await page.getByRole('button', { name: 'OK' }).click();
  await adding;
  expect(session.state.tracks.slice(3, 6).map(({ name, channels }) => [name, channels])).toEqual([
    ['Bus A', 6],
    ['Bus B', 6],
    ['Bus C', 6],
  ]);
  session.history.undo();
  expect(names(session)).toHaveLength(6);
});

test('Escape closes the effects of a track, also while the focus is in their list', async () => {
  const { app } = await showSession();
  const editing = app.commands.run('mt.trackEffects');
  await expect.element(page.getByRole('button', { name: 'Slot 1:' })).toHaveFocus();
  await userEvent.keyboard('{ArrowDown}{Escape}');
  await editing;
  expect(document.querySelector('.dialog')).toBeNull();
});

test('rejects a routing that would cause feedback', async () => {
  const { app, session } = await showSession();
  await app.commands.run('mt.addBus');
  await app.commands.run('mt.addBus');
  const [a, b] = session.state.tracks.filter(({ type }) => type === 'bus');
  const notify = vi.spyOn(app, 'notify');
  await app.commands.run('mt.setTrackOutput', { id: a.id, output: b.id });
  const { state } = session;
  await app.commands.run('mt.setTrackOutput', { id: b.id, output: a.id });
  expect(session.state).toBe(state);
  expect(notify.mock.lastCall![0]).toBe('That routing would feed the bus back into itself.');
});

test('the label of an undo step does not replace the announcement of a command', async () => {
  const { app, session } = await showSession();
  const spoken = buildElement('div#live-region');
  document.body.append(spoken);
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  await app.commands.run('mt.addStereo');
  vi.advanceTimersByTime(500);
  expect(spoken.textContent).toBe('Track 7 added');
  session.changeTrack('Mute On', session.selectedTrack!, { mute: true });
  vi.advanceTimersByTime(500);
  expect(spoken.textContent).toBe('Mute On');
});

test('deselects hidden tracks and their clips', async () => {
  const { app, session } = await showSession({ id: 'a' });
  session.changeClips('Move', ['a'], { trackId: session.state.tracks[1].id });
  session.selectClips(['a']);
  await app.commands.run('mt.hideTrack');
  expect([session.trackSelection!.name, session.selectedClips.size]).toEqual(['Track 3', 0]);
  await app.commands.run('mt.showWithClips');
  expect(session.trackSelection!.name).toBe('Track 2');
});

test('Select All and Paste ignore hidden tracks', async () => {
  const { app, session } = await showSession({ id: 'a' }, { id: 'b' }, { id: 'c' });
  const { tracks } = session.state;
  session.changeClips('Move', ['b'], { trackId: tracks[1].id });
  session.changeClips('Move', ['c'], { trackId: tracks[2].id });
  await app.commands.run('mt.toggleTrackVisibility', { id: tracks[1].id });
  await app.commands.run('edit.selectAll');
  expect([...session.selectedClips]).toEqual(['a', 'c']);
  await app.commands.run('edit.copy');
  // The mixer may still show the track, where it can be selected.
  session.selectTrack(tracks[1].id);
  await app.commands.run('edit.paste');
  const pasted = session.clipSelection.map(({ trackId }) => trackId);
  expect(pasted).toEqual([tracks[2].id, tracks[3].id]);
});

test('undo does not change the visibility of tracks, and presets restore it', async () => {
  const { app, session } = await showSession({ id: 'a' });
  selectTrack(session, 'Track 3');
  await app.commands.run('mt.hideTrack');
  await app.commands.run('mt.saveVisibility3');
  await app.commands.run('mt.showAll');
  session.changeClips('Move', ['a'], { start: 100 });
  await app.commands.run('mt.showWithClips');
  expect(hidden(session)).toEqual(['Track 2', 'Track 3', 'Track 4', 'Track 5', 'Track 6']);
  session.history.undo();
  await app.commands.run('mt.loadVisibility3');
  expect(hidden(session)).toEqual(['Track 3']);
  expect(session.state.clips[0].start).toBe(0);
  expect(app.commands.isEnabled('mt.loadVisibility4')).toBe(false);
});
