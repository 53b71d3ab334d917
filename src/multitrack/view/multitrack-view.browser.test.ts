import { expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { AudioDocument } from '../../audio/audio-document';
import { acceptDroppedFiles } from '../../core/shell/drop-files';
import { drag } from '../../core/ui/test-pointer';
import { SessionDocument } from '../../session/document';
import { addTrack } from '../../session/edits/tracks';
import { createChannel } from '../../waveform/commands/test-app';
import { nextFrames } from '../../waveform/view/test-view';
import { showSession } from '../test-session';
import { layOutBand } from './clip-band';
import { clipRects } from './clip-rects';

test('plays a session, moves a dragged clip to the pointer, and undoes that', async () => {
  const { app, session, view } = await showSession({ id: 'a' });
  app.prefs.set('snapping', false);
  const levels: number[] = [];
  app.engine.on('meters', ({ master }) => levels.push(...master));
  await app.play();
  await expect.poll(() => Math.max(0, ...levels)).toBeCloseTo(0.5, 2);
  app.stop();

  const places = () => session.viewState.clips.map(({ trackId, start }) => [trackId, start]);
  const [first, second] = session.state.tracks;
  const middle = (row: number) => view.rows[row].top + 60;
  await drag(view.surface, [15, middle(0)], [65, middle(0)], [115, middle(1)]);
  expect(session.history.undoLabel).toBe('Move Clip');
  expect(places()).toEqual([[second.id, Math.round(100 * view.fpp)]]);
  session.history.undo();
  expect(places()).toEqual([[first.id, 0]]);
});

test('draws a muted take only where no other clip covers it', async () => {
  const { view } = await showSession(
    { id: 'before', length: 10, z: 1 },
    { id: 'muted', start: 5, length: 85, mute: true },
    { id: 'heard', start: 20, length: 40, z: 1 },
    { id: 'below', start: 80, length: 20, z: -1 },
  );
  const shown = clipRects(view).map(({ clip, visible }) => [clip.id, visible.parts]);
  expect(Object.fromEntries(shown)).toEqual({
    before: [[0, 10]],
    muted: [
      [10, 20],
      [60, 90],
    ],
    heard: [[20, 60]],
    below: [[80, 100]],
  });
});

test('draws the name of a clip in its first uncovered part', async () => {
  const second = 48_000;
  const { view } = await showSession(
    { id: 'bed', length: 20 * second },
    { id: 'intro', length: 5 * second, z: 1 },
    { id: 'jingle', start: 12 * second, length: second, z: 1 },
  );
  const [bed] = clipRects(view);
  const { textStart, textEnd } = layOutBand(view, bed);
  expect([textStart, textEnd]).toEqual([view.xOf(5 * second) + 6, view.xOf(12 * second) - 6]);
});

test('uses the tempo of the active session in its lanes and in all panels', async () => {
  const { app, session, view } = await showSession();
  app.prefs.set('timeFormat', 'bars');
  app.prefs.set('tempo', 90);
  app.prefs.set('beatNote', 8);
  const redrawn: string[] = [];
  app.on('prefs', (key) => redrawn.push(key));
  session.apply('Session Properties', { ...session.state, tempo: 60, beatsPerBar: 3 });
  expect([app.formatTime(3 * 48_000), view.rulerStepFrames() % 48_000, redrawn]).toEqual([
    '2:1.00',
    0,
    ['tempo'],
  ]);
  session.history.undo();
  expect([app.formatTime(2 * 48_000), redrawn.length]).toEqual(['2:1.00', 2]);
});

test('hides the drop hint of the window while files are dragged over the lanes', async () => {
  const { app, view } = await showSession();
  acceptDroppedFiles(app);
  const hint = document.querySelector<HTMLElement>('.drop-hint')!;
  const dataTransfer = new DataTransfer();
  dataTransfer.items.add(new File([], 'Voice.wav'));
  const hidesAfter = (type: string, over: Element) => {
    over.dispatchEvent(new DragEvent(type, { dataTransfer, bubbles: true, cancelable: true }));
    return hint.hidden;
  };
  expect(hidesAfter('dragenter', document.body)).toBe(false);
  expect(hidesAfter('dragover', view.surface)).toBe(true);
  expect(view.dropHint).not.toBeNull();
  expect(hidesAfter('dragover', document.body)).toBe(false);
  expect(hidesAfter('drop', view.surface)).toBe(true);
});

test('inserts items of the Media Browser at the drop position', async () => {
  const { app, session, view } = await showSession();
  const channels = [createChannel(4800, () => 0.1)];
  const docs = [new AudioDocument({ name: 'Voice.wav', sampleRate: 48_000, channels })];
  const { left, top } = view.surface.getBoundingClientRect();
  const place = { clientX: left + 50, clientY: top + view.rows[1].top + 5 };
  await app.commands.run('mt.insertFiles', { docs, ...place });
  const [{ trackId, start }] = session.state.clips;
  expect([trackId, start]).toEqual([session.state.tracks[1].id, view.snap(view.frameAt(50))]);
});

test('scrolls to inserted clips', async () => {
  const { app, session, view } = await showSession();
  session.selectTrack(session.state.tracks.at(-1)!.id);
  expect(view.scrollY).toBe(0);
  const channels = [createChannel(4800, () => 0.1)];
  const docs = [new AudioDocument({ name: 'Voice.wav', sampleRate: 48_000, channels })];
  await app.commands.run('mt.insertFiles', { docs });
  const { top, total } = view.rowOf(session.selectedTrack!)!;
  expect(top + total).toBe(view.scrollY + view.height);
});

test('offers a new bus in all existing track headers', async () => {
  const { session } = await showSession();
  session.apply('Add Bus Track', addTrack(session.state, { type: 'bus', name: 'Room' }).state);
  const first = page.getByRole('group', { name: 'Track Track 1' }).element();
  const menus = ['Track output', 'Send destination'].map(
    (label) => first.querySelector<HTMLSelectElement>(`[aria-label="${label}"]`)!,
  );
  expect(menus.map(({ options }) => options[1]?.text)).toEqual(['Room', 'Room']);
});

test('the controls of each header mode end above the automation line', async () => {
  const { app, view } = await showSession();
  const header = view.el.querySelector('.track-header')!;
  const bottomOf = (part: Element) => part.getBoundingClientRect().bottom;
  for (const mode of ['io', 'fx', 'sends', 'eq'] as const) {
    app.prefs.set('mtHeaderMode', mode);
    await nextFrames(2);
    const [next] = header.querySelectorAll('.automation-line');
    const lowest = Math.max(...[...header.querySelectorAll(`.mode.${mode} *`)].map(bottomOf));
    expect(lowest, mode).toBeLessThanOrEqual(next.getBoundingClientRect().top + 1);
  }
});

test('centers the icons of the header modes in their buttons', async () => {
  await showSession();
  const middle = (el: Element) => el.getBoundingClientRect().x + el.getBoundingClientRect().width / 2;
  for (const button of document.querySelectorAll('.head-tools button')) {
    expect(middle(button.firstElementChild!), button.ariaLabel!).toBeCloseTo(middle(button), 0);
  }
});

test('scrolls the lanes to a focused header, and keeps the position while another view is open', async () => {
  const { app, session, view } = await showSession();
  const column = view.el.querySelector('.header-column')!;
  column.querySelectorAll<HTMLElement>('.track-name')[5].focus();
  await expect.poll(() => view.scrollY).toBeGreaterThan(100);
  const { scrollY } = view;
  expect(column.scrollTop).toBeCloseTo(scrollY, 0);
  const other = app.addDocument(new SessionDocument());
  await expect.poll(() => app.currentView).not.toBe(view);
  app.activate(session);
  await expect.poll(() => column.scrollTop).toBeCloseTo(scrollY, 0);
  expect(view.scrollY).toBe(scrollY);
  app.closeDocument(other);
});

test('the menu key opens the menu of the selected clip, wherever the pointer is', async () => {
  const { session, view } = await showSession({ id: 'a' });
  session.selectClips(['a']);
  view.focus();
  await userEvent.keyboard('{Shift>}{F10}{/Shift}');
  await expect.element(page.getByRole('menu', { name: 'Clip context menu' })).toBeVisible();
  expect(session.selectedClips).toEqual(new Set(['a']));
  await userEvent.keyboard('{Escape}');
});

test('the overview shows the latest edit, also once the history is full', async () => {
  const { session, view } = await showSession({ id: 'a' });
  session.history.limit = 2;
  const canvas = view.el.querySelector<HTMLCanvasElement>('.overview-bar canvas')!;
  const places: number[] = [];
  for (const second of [3, 6, 9, 12]) {
    session.changeClips('Move Clip', ['a'], { start: second * 48_000 });
    await nextFrames(2);
    const { width, height } = canvas;
    // The constant signal is a line in the upper half.
    const { data } = canvas.getContext('2d')!.getImageData(0, 0, width, height / 2);
    const drawn = Array.from({ length: data.length / 4 }, (_, i) =>
      data[i * 4 + 3] > 0 ? i % width : width,
    );
    places.push(Math.round((Math.min(...drawn) / width) * 30));
  }
  expect(places).toEqual([3, 6, 9, 12]);
});

test('Alt with an arrow key does not move the playhead', async () => {
  const { session, view } = await showSession({ id: 'a' });
  session.setCursor(24_000);
  view.focus();
  await userEvent.keyboard('{Alt>}{ArrowLeft}{/Alt}');
  expect(session.cursor).toBe(24_000);
});

test('the metronome button shows whether the session has it on', async () => {
  const { app, view } = await showSession();
  const button = view.el.querySelector('[data-command="mt.metronome"]')!;
  const states = [];
  for (const _ of ['on', 'off']) {
    await app.commands.run('mt.metronome');
    states.push(button.ariaPressed);
  }
  expect(states).toEqual(['true', 'false']);
});

test('enables the button that adds tracks after a setting has changed while a file was active', async () => {
  const { app, session, view } = await showSession();
  app.addDocument(
    new AudioDocument({ name: 'Voice.wav', sampleRate: 48_000, channels: [createChannel(1, () => 0)] }),
  );
  app.prefs.set('snapping', false);
  app.activate(session);
  expect(view.el.querySelector('[data-command="mt.addStereo"]')).toBeEnabled();
});
