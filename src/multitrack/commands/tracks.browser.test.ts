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

test('new tracks come below the selected one, and a deleted one leaves the selection in its place', async () => {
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

test('Escape closes the effects of a track, also from their list, which has keys of its own', async () => {
  const { app } = await showSession();
  const editing = app.commands.run('mt.trackEffects');
  await expect.element(page.getByRole('button', { name: 'Slot 1:' })).toHaveFocus();
  await userEvent.keyboard('{ArrowDown}{Escape}');
  await editing;
  expect(document.querySelector('.dialog')).toBeNull();
});

test('a bus is not led back into itself', async () => {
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

test('what a command says is not talked over by the name of its step', async () => {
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

test('a track that is hidden is selected no longer, nor are its clips', async () => {
  const { app, session } = await showSession({ id: 'a' });
  session.changeClips('Move', ['a'], { trackId: session.state.tracks[1].id });
  session.selectClips(['a']);
  await app.commands.run('mt.hideTrack');
  expect([session.trackSelection!.name, session.selectedClips.size]).toEqual(['Track 3', 0]);
  await app.commands.run('mt.showWithClips');
  expect(session.trackSelection!.name).toBe('Track 2');
});

test('clips on hidden tracks are neither selected with all others nor joined by what is pasted', async () => {
  const { app, session } = await showSession({ id: 'a' }, { id: 'b' }, { id: 'c' });
  const { tracks } = session.state;
  session.changeClips('Move', ['b'], { trackId: tracks[1].id });
  session.changeClips('Move', ['c'], { trackId: tracks[2].id });
  await app.commands.run('mt.toggleTrackVisibility', { id: tracks[1].id });
  await app.commands.run('edit.selectAll');
  expect([...session.selectedClips]).toEqual(['a', 'c']);
  await app.commands.run('edit.copy');
  // The mixer may still show its strip.
  session.selectTrack(tracks[1].id);
  await app.commands.run('edit.paste');
  const pasted = session.clipSelection.map(({ trackId }) => trackId);
  expect(pasted).toEqual([tracks[2].id, tracks[3].id]);
});

test('undo leaves alone which tracks are shown, and presets bring them back', async () => {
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
