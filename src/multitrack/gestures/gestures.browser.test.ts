import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { createMarker } from '../../core/documents/markers';
import { openMenuOnLongPress } from '../../core/shell/long-press-menu';
import { drag, press, touch } from '../../core/ui/test-pointer';
import { createClip } from '../../session/records';
import { deleteSelectedKeys } from '../commands/delete-keys';
import { showSession } from '../test-session';

/** Opens a session at 100 frames per pixel without snapping, with a clip from 100 to 300 pixels on the first track. */
async function open(prefs: Record<string, unknown> = {}) {
  const { app, session, view } = await showSession({
    id: 'a',
    start: 10_000,
    offset: 10_000,
    length: 20_000,
  });
  for (const [key, value] of Object.entries({ snapping: false, ...prefs }))
    app.prefs.set(key as never, value as never);
  app.setTool('move');
  session.setView(0, view.width * 100);
  const clip = () => session.viewState.clips[0];
  const steps = () => session.history.entries.slice(1).map(({ label }) => label);
  return { app, session, view, clip, steps, lanes: view.surface };
}

test('five pixels inside its start a clip is trimmed, six pixels inside it moves', async () => {
  const { lanes, clip, steps } = await open();
  await drag(lanes, [105, 90], [115, 90], [125, 90]);
  expect([clip().start, clip().length, clip().offset]).toEqual([12_000, 18_000, 12_000]);
  await drag(lanes, [126, 90], [136, 90], [146, 90]);
  expect([clip().start, clip().length]).toEqual([14_000, 18_000]);
  expect(steps()).toEqual(['Trim Clip', 'Move Clip']);
});

test('a clip of a few pixels moves when it is dragged by its middle or by its name', async () => {
  const { session, lanes, clip, steps } = await open();
  const volumeEnv = [0, 1200].map((t) => ({ t, v: 0 }));
  session.changeClips('Shorten', ['a'], { length: 1200, volumeEnv });
  await drag(lanes, [104, 70], [114, 70], [124, 70]);
  await drag(lanes, [124, 8], [134, 8], [144, 8]);
  expect([clip().start, clip().length, clip().fadeIn.length]).toEqual([14_000, 1200, 0]);
  expect(steps()).toEqual(['Shorten', 'Move Clip', 'Move Clip']);
  // Its neighbour, whose edge is two pixels away, doesn't move.
  const other = createClip({ ...clip(), id: 'b', start: clip().start + 400, length: 400 });
  session.apply('Insert', { ...session.state, clips: [{ ...clip(), length: 400 }, other] });
  await drag(lanes, [142, 90], [152, 90], [162, 90]);
  expect(session.state.clips.map(({ start }) => start)).toEqual([16_000, 14_400]);
});

test('a fade handle sets length and curve, and shows the length in the status bar', async () => {
  const { app, lanes, clip } = await open();
  await drag(lanes, [104, 8], [124, 8], [154, 8]);
  expect(clip().fadeIn).toEqual({ length: 5400, curve: 0 });
  const release = await press(lanes, [154, 9], [154, -20], [154, -31]);
  expect(clip().fadeIn.curve).toBe(0.5);
  expect(app.statusMessage).toMatch(/^Fade In .*0/);
  await release();
  expect(app.statusMessage).toBe('');
});

test('changes the clip gain by its text, and moves the clip if a long name takes that space', async () => {
  const { session, lanes, steps } = await open();
  await drag(lanes, [270, 8], [270, 4], [270, -2]);
  session.changeClips('Rename Clip', ['a'], { gain: 0, name: 'A name as long as its clip, or longer' });
  await drag(lanes, [260, 8], [270, 8], [280, 8]);
  expect(steps()).toEqual(['Clip Gain', 'Rename Clip', 'Move Clip']);
});

test('adds an envelope point by a click on the line, as one undo step', async () => {
  const { app, session, lanes, view, clip, steps } = await open();
  const middle = 1 + 16 + 2 + (view.rows[0].height - 2 - 16 - 4) / 2;
  // The first click selects the clip.
  await drag(lanes, [200, middle], { time: Date.now() / 1000 - 10 });
  expect([[...session.selectedClips], clip().volumeEnv]).toEqual([['a'], []]);
  await drag(lanes, [200, middle]);
  expect(clip().volumeEnv).toEqual([0, 10_000, 20_000].map((t) => ({ t, v: 0 })));
  // Seven pixels beside the point, the press snaps to the playhead, which is at the same time.
  session.setCursor(20_000);
  app.prefs.set('snapping', true);
  await drag(lanes, [207, middle]);
  app.prefs.set('snapping', false);
  await drag(lanes, [200, middle], [200, middle + 10], [250, 500]);
  expect(clip().volumeEnv[1]).toEqual({ t: 15_000, v: -96 });
  expect(steps()).toEqual(['Add Keyframe', 'Volume Envelope']);
  deleteSelectedKeys(view.doc);
  session.history.undo();
  session.history.undo();
  session.history.undo();
  expect(clip().volumeEnv).toEqual([]);
});

test('moves clips by their volume lines unless a click has selected them', async () => {
  const { app, session, lanes, view } = await open();
  const other = createClip({ ...session.state.clips[0], id: 'b', start: 40_000 });
  session.apply('Insert', { ...session.state, clips: [...session.state.clips, other] });
  const middle = 1 + 16 + 2 + (view.rows[0].height - 2 - 16 - 4) / 2;
  const places = () => session.state.clips.map(({ start, volumeEnv }) => [start, volumeEnv.length]);
  session.selectClips(['b']);
  await drag(lanes, [450, middle], [460, middle], [470, middle]);
  await drag(lanes, [470, middle], [480, middle], [490, middle]);
  expect(places()).toEqual([
    [10_000, 0],
    [44_000, 0],
  ]);
  await drag(lanes, [150, middle]);
  await app.commands.run('edit.selectAll');
  await drag(lanes, [150, middle], [160, middle], [170, middle]);
  expect(places()).toEqual([
    [12_000, 0],
    [46_000, 0],
  ]);
});

test('by touch, drags a clip by its volume line, and adds a point by a tap', async () => {
  const { app, lanes, clip, steps, view } = await open();
  const middle = 1 + 16 + 2 + (view.rows[0].height - 2 - 16 - 4) / 2;
  const tap = async (x: number) => {
    await touch(lanes, 'touchStart', [x, middle]);
    await touch(lanes, 'touchEnd');
  };
  await tap(150);
  expect(steps()).toEqual([]);
  await touch(lanes, 'touchStart', [200, middle]);
  await touch(lanes, 'touchMove', [220, middle]);
  await touch(lanes, 'touchEnd');
  expect([clip().start, clip().volumeEnv]).toEqual([12_000, []]);
  await tap(220);
  expect(clip().volumeEnv[1]).toEqual({ t: 10_000, v: 0 });
  app.setTool('razor');
  await tap(270);
  expect(steps()).toEqual(['Move Clip', 'Add Keyframe', 'Split']);
});

test('selects clips with a rectangle, and moves the playhead by a click on an empty lane', async () => {
  const { session, lanes, view } = await open();
  const other = createClip({ ...session.state.clips[0], id: 'b', start: 40_000 });
  session.apply('Insert', { ...session.state, clips: [...session.state.clips, other] });
  await drag(lanes, [350, 60], [320, 60], [290, 80]);
  expect([...session.selectedClips]).toEqual(['a']);
  await drag(lanes, [350, view.rows[1].top + 20]);
  expect([session.cursor, session.selectedClips.size]).toEqual([35_000, 0]);
});

test('a selection rectangle keeps clips that scroll out of view, and Escape deselects them', async () => {
  const { lanes, view, session } = await open();
  const below = Array.from({ length: 20 }, (_, i): [number, number] => [250, view.height + 10 + i]);
  const release = await press(lanes, [350, 20], [300, 60], ...below);
  expect(view.scrollY).toBeGreaterThan(view.rows[0].height);
  expect([...session.selectedClips]).toEqual(['a']);
  await userEvent.keyboard('{Escape}');
  expect([view.marquee, session.selectedClips.size]).toEqual([null, 0]);
  await release();
});

test('a time selection selects the clips within it, and the razor splits at the pointer', async () => {
  const { app, session, lanes, view, steps } = await open();
  app.setTool('time');
  await drag(lanes, [350, 60], [300, 60], [250, view.rows[1].top + 20]);
  expect(session.selection).toMatchObject({ start: 25_000, end: 35_000 });
  expect([session.selection.tracks.length, ...session.selectedClips]).toEqual([2, 'a']);
  app.setTool('razor');
  await drag(lanes, [200, 60]);
  expect(session.state.clips.map(({ start, length }) => [start, length])).toEqual([
    [10_000, 10_000],
    [20_000, 10_000],
  ]);
  expect(steps()).toEqual(['Split']);
});

test('neither the time selection nor the playhead snaps to itself', async () => {
  const { app, session, lanes, view } = await open({ snapping: true });
  app.prefs.set('snap', { ...app.prefs.get('snap'), ruler: false });
  app.setTool('time');
  await drag(lanes, [350, 60], [355, 60], [360, 60], [364, 60]);
  expect(session.selection).toMatchObject({ start: 35_000, end: 36_400 });
  await drag(view.el.querySelector('.time-ruler')!, [500, 5], [503, 5], [506, 5]);
  expect(session.cursor).toBe(50_600);
});

test('in bars and beats, a selection starts on the beat if a clip ends less than a pixel beside it', async () => {
  const { app, session, lanes } = await open({ snapping: true, timeFormat: 'bars' });
  app.setTool('time');
  for (const [end, start] of [
    [24_090, 24_000],
    [24_110, 24_110],
  ]) {
    session.changeClips('Trim', ['a'], { length: end - 10_000 });
    await drag(lanes, [242, 190], [300, 190], [480, 190]);
    expect(session.selection).toMatchObject({ start, end: 48_000 });
  }
});

test('in bars and beats, a clip is moved to the beat beside the edge of another clip, and trimmed exactly to that edge', async () => {
  const { session, lanes, clip } = await open({ snapping: true, timeFormat: 'bars' });
  const other = createClip({ ...clip(), id: 'b', trackId: session.state.tracks[1].id, start: 24_050 });
  session.apply('Insert', { ...session.state, clips: [clip(), other] });
  await drag(lanes, [298, 90], [270, 90], [242, 90]);
  expect(clip().length).toBe(14_050);
  await drag(lanes, [200, 90], [300, 90], [341, 90]);
  expect(clip().start).toBe(24_000);
});

test('in bars and beats, cuts on several tracks meet the playhead beside a beat', async () => {
  const { app, session, view, lanes, clip } = await open({ snapping: true, timeFormat: 'bars' });
  const other = createClip({ ...clip(), id: 'b', trackId: view.rows[1].track.id });
  session.apply('Insert', { ...session.state, clips: [clip(), other] });
  session.setCursor(24_060);
  app.setTool('razor');
  for (const y of [90, 190]) await drag(lanes, [240, y]);
  expect(session.state.clips.map(({ start }) => start)).toEqual([10_000, 24_060, 10_000, 24_060]);
});

test('in bars and beats, a clip is moved exactly to a marker, although its end is nearer to a beat', async () => {
  const { session, lanes, clip } = await open({ snapping: true, timeFormat: 'bars' });
  session.apply('Add Marker', { ...session.state, markers: [createMarker({ start: 52_040 })] });
  await drag(lanes, [200, 90], [300, 90], [620, 90]);
  expect(clip().start).toBe(52_040);
});

test('a moved clip snaps to another one, and Ctrl moves it finely without snapping', async () => {
  const { session, lanes } = await open({ snapping: true });
  const other = createClip({ ...session.state.clips[0], id: 'b', start: 50_000 });
  session.apply('Insert', { ...session.state, clips: [...session.state.clips, other] });
  await drag(lanes, [200, 90], [250, 90], [396, 90]);
  const starts = () => session.state.clips.map(({ start }) => start);
  expect(starts()).toEqual([30_000, 50_000]);
  await drag(lanes, [400, 90], [410, 90], [420, 90], { ctrl: true });
  expect([starts(), [...session.selectedClips]]).toEqual([[30_500, 50_000], ['a']]);
  // Without a movement, Ctrl deselects the clip.
  await drag(lanes, [400, 90], { ctrl: true });
  expect(session.selectedClips.size).toBe(0);
});

test('keeps the time of a clip that is dragged to another track, despite other snap targets', async () => {
  const { view, lanes, clip } = await open({ snapping: true });
  const other = { ...clip(), id: 'b', start: 10_300, trackId: view.rows[1].track.id };
  view.doc.apply('Insert', { ...view.doc.state, clips: [clip(), createClip(other)] });
  const below = view.rows[2].top + 20;
  await drag(lanes, [200, 90], [201, 120], [203, below]);
  expect(clip()).toMatchObject({ start: 10_000, trackId: view.rows[2].track.id });
  await drag(lanes, [200, below], [201, 120], [204, 90]);
  expect(clip().start).toBe(10_000);
});

test('a click that brings a clip over a shorter take can be undone, and drops no redo steps', async () => {
  const { session, lanes, clip, steps } = await open({ clipsToFront: true });
  const take = createClip({ ...clip(), id: 'take', start: 12_000, length: 5000, z: 1 });
  session.apply('Record', { ...session.state, clips: [clip(), take] });
  const recorded = session.state;
  await drag(lanes, [250, 90], [260, 90], [270, 90]);
  expect(steps()).toEqual(['Record', 'Move Clip']);
  session.history.undo();
  await drag(lanes, [250, 90]);
  expect([session.state, session.history.canRedo]).toEqual([recorded, true]);
  session.history.dropRedo();
  await drag(lanes, [200, 90]);
  expect(steps()).toEqual(['Record', 'Bring to Front']);
});

test('a locked clip cannot be dragged', async () => {
  const { session, view, lanes, steps } = await open();
  session.changeClips('Lock Clip', ['a'], { locked: true });
  await drag(lanes, [200, 90], [201, 120], [203, view.rows[1].top + 20]);
  expect(steps()).toEqual(['Lock Clip']);
});

test('a long press opens the menus of envelope points and automation lanes', async () => {
  openMenuOnLongPress();
  const { session, view, lanes } = await open();
  const items = () => [...document.querySelectorAll('.menu [role=menuitem]')].map((item) => item.textContent);
  const rest = async (x: number, y: number) => {
    await touch(lanes, 'touchStart', [x, y]);
    await expect.poll(items).not.toEqual([]);
    await touch(lanes, 'touchEnd');
    const found = items();
    document.querySelector('.menu')!.remove();
    return found;
  };
  const points = [0, 10_000, 20_000].map((t) => ({ t, v: 0 }));
  session.changeClips('Envelope', ['a'], { volumeEnv: points });
  const middle = 1 + 16 + 2 + (view.rows[0].height - 2 - 16 - 4) / 2;
  expect(await rest(208, middle + 8)).toEqual(['Delete Keyframe']);
  const track = session.state.tracks[0].id;
  session.changeTrack('Lane', track, { showAutomation: true });
  expect(await rest(500, view.rows[0].autoTop + 8)).toContain('Insert Files...');
});

test('Ripple Delete Gap closes the gap under the pointer, wherever the playhead is', async () => {
  const { session, lanes, clip } = await open();
  session.setCursor(20_000);
  const { left: clientX, top: clientY } = lanes.getBoundingClientRect();
  const place = { clientX: clientX + 50, clientY: clientY + 60, button: 2, bubbles: true };
  lanes.dispatchEvent(new MouseEvent('contextmenu', place));
  await page.getByRole('menuitem', { name: 'Ripple Delete Gap' }).click();
  expect(clip().start).toBe(0);
});

test('on a Mac, Control with a click opens the menu and does not extend the selection', async () => {
  const platform = vi.spyOn(navigator, 'platform', 'get').mockReturnValue('MacIntel');
  const { session, lanes } = await open();
  const other = createClip({ ...session.state.clips[0], id: 'b', start: 40_000 });
  session.apply('Insert', { ...session.state, clips: [...session.state.clips, other] });
  session.selectClips(['b']);
  await drag(lanes, [200, 90], { ctrl: true });
  platform.mockRestore();
  expect([...session.selectedClips]).toEqual(['b']);
});

test('a pinch zooms and keeps the selection', async () => {
  const { session, view, lanes } = await open();
  const other = createClip({ ...session.state.clips[0], id: 'b', start: 40_000 });
  session.apply('Insert', { ...session.state, clips: [...session.state.clips, other] });
  session.selectClips(['b']);
  const before = session.view;
  for (let time = 0; time < 2; time++) {
    await touch(lanes, 'touchStart', [200, 90], [300, 90]);
    await touch(lanes, 'touchMove', [150, 90], [350, 90]);
    await touch(lanes, 'touchEnd');
  }
  expect([...session.selectedClips]).toEqual(['b']);
  expect(session.view.end - session.view.start).toBeLessThan(before.end - before.start);
  expect(view.app.active).toBe(session);
});

test('Delete removes what was pressed last, and a point only while it exists', async () => {
  const { app, session, lanes, steps } = await open();
  const middle = 1 + 16 + 2 + (124 - 2 - 16 - 4) / 2;
  const now = Date.now() / 1000;
  await drag(lanes, [200, middle], { time: now });
  session.history.undo();
  await app.commands.run('edit.delete');
  expect(steps()).toEqual(['Delete Clip']);
  session.history.undo();
  await drag(lanes, [200, middle], { time: now + 5 });
  await drag(lanes, [200, middle], { time: now + 10 });
  app.setTool('time');
  await drag(lanes, [150, 90], [160, 90], [180, 90]);
  await app.commands.run('edit.delete');
  expect(steps()).toEqual(['Add Keyframe', 'Delete Time']);
});

test('merges points at the same time, and Delete removes the merged one', async () => {
  const { app, session, lanes, clip } = await open();
  const points = [0, 5000, 10_000, 15_000, 20_000].map((t) => ({ t, v: 0 }));
  session.changeClips('Envelope', ['a'], { volumeEnv: points });
  const middle = 1 + 16 + 2 + (124 - 2 - 16 - 4) / 2;
  await drag(lanes, [200, middle], [180, middle], [120, middle]);
  expect(clip().volumeEnv).toEqual(points.toSpliced(2, 1));
  await app.commands.run('edit.delete');
  expect(clip().volumeEnv).toEqual(points.toSpliced(1, 2));
});

test('a drag never reverts a simultaneous edit, such as a recorded take', async () => {
  const { session, lanes } = await open();
  const [clip] = session.state.clips;
  const unsubscribe = session.on('change', ({ kind }) => {
    if (kind !== 'preview') return;
    unsubscribe();
    const clips = [clip, { ...clip, id: 'take', start: 50_000 }];
    queueMicrotask(() => session.apply('Record', { ...session.state, clips }));
  });
  await drag(lanes, [150, 90], [160, 90], [170, 90], [180, 90]);
  expect(session.state.clips.map(({ id }) => id)).toEqual(['a', 'take']);
  await drag(lanes, [150, 90], [160, 90], [170, 90]);
  expect(session.state.clips.map(({ start }) => start)).toEqual([12_000, 50_000]);
});

test('Escape cancels a drag, and the clip stays selected', async () => {
  const { lanes, clip, steps, session } = await open();
  const release = await press(lanes, [150, 90], [170, 90], [200, 90]);
  expect(clip().start).toBe(15_000);
  await userEvent.keyboard('{Escape}');
  expect(clip().start).toBe(10_000);
  await release();
  expect([steps(), [...session.selectedClips]]).toEqual([[], ['a']]);
});

test('a double-click opens the source of a clip, but not with Shift or if it becomes a drag', async () => {
  const { app, session, lanes, clip } = await open();
  const run = vi.spyOn(app.commands, 'run');
  const opened = () => run.mock.calls.filter(([id]) => id === 'clip.editSource').length;
  const now = Date.now() / 1000;
  await drag(lanes, [150, 90], { shift: true, time: now - 10 });
  await drag(lanes, [150, 90], { time: now - 9.9 });
  await drag(lanes, [150, 90], [160, 90], [170, 90], { time: now - 9.8 });
  expect([opened(), clip().start]).toEqual([0, 12_000]);
  session.selectClips([]);
  // The volume line runs through the middle of the clip, where users click.
  const middle = 1 + 16 + 2 + (124 - 2 - 16 - 4) / 2;
  for (const shift of [true, false]) {
    const time = now + (shift ? 0 : 5);
    const y = shift ? 90 : middle;
    await drag(lanes, [150, y], { shift, time });
    await drag(lanes, [150, y], { shift, time: time + 0.1 });
    expect([opened(), session.selectedClips.size]).toEqual(shift ? [0, 0] : [1, 1]);
  }
});

test('a double-click on the volume line of a selected clip opens its source and adds no point', async () => {
  const { app, session, lanes, clip, view } = await open();
  const run = vi.spyOn(app.commands, 'run');
  const middle = 1 + 16 + 2 + (view.rows[0].height - 2 - 16 - 4) / 2;
  const now = Date.now() / 1000;
  for (const time of [now - 10, now - 1, now - 0.9]) await drag(lanes, [150, middle], { time });
  expect(run).toHaveBeenCalledWith('clip.editSource', { id: 'a' });
  expect([clip().volumeEnv, session.history.canRedo]).toEqual([[], false]);
});

test('drags no clip while a second finger is on the track headers', async () => {
  const { session, lanes, steps } = await open();
  const header: [number, number] = [-60, 90];
  await touch(lanes, 'touchStart', [200, 90]);
  await touch(lanes, 'touchStart', [200, 90], header);
  await touch(lanes, 'touchMove', [260, 90], header);
  await touch(lanes, 'touchEnd');
  await touch(lanes, 'touchStart', header);
  await touch(lanes, 'touchStart', header, [200, 90]);
  await touch(lanes, 'touchMove', header, [260, 90]);
  await touch(lanes, 'touchEnd');
  expect([steps(), session.selectedClips.size]).toEqual([[], 0]);
});
