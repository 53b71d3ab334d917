import { beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import type { App } from '../../core/app';
import { submenus } from '../../core/submenus';
import { createRackSlot, padRackSlots } from '../../effects/rack/rack';
import { createChannel, createEditorApp, openAudio } from '../../waveform/commands/test-app';
import { registerSpectral } from '../../waveform/spectral/registration';
import { getRack, setRack } from '../rack/rack-store';
import { registerEffects } from '../registration';
import { favoriteCommand } from './shortcut-field';
import { addFavorite, listFavorites } from './store';

let app: App;
beforeEach(() => {
  app = createEditorApp();
  app.prefs.set('dismissedNotices', ['favoriteRecording']);
  registerEffects(app);
});

test('an applied rack is recorded as its effects, and a notice reports one that steps cannot repeat', async () => {
  const file = openAudio(app, [createChannel(1000, () => 0.5)]);
  const slots = padRackSlots([
    createRackSlot('amplify', { left: 6, right: 6 }),
    createRackSlot('echo', {}, false),
    createRackSlot('chorus'),
  ]);
  const notices = vi.fn();
  app.on('notice', notices);
  await app.commands.run('fav.recordStart');
  setRack(app, file, { ...getRack(file), slots });
  await app.commands.run('fx.rackApply');
  expect(app.favorites!.recordedSteps()).toMatchObject([
    { effect: 'amplify', values: { left: 6 }, select: null },
    { effect: 'chorus', select: null },
  ]);

  setRack(app, file, { ...getRack(file), slots, mix: 0.5 });
  await app.commands.run('fx.rackApply');
  void app.commands.run('fav.recordStop');
  await expect.poll(() => notices.mock.lastCall?.[0]).toContain('The Effects Rack was not recorded');
  await userEvent.click(page.getByRole('button', { name: 'Discard' }));
});

test('the steps of another favorite are recorded with their selection', async () => {
  const file = openAudio(app, [createChannel(1000, () => 0.5)]);
  await app.commands.run('fav.recordStart');
  file.setSelection(0, 600);
  await app.commands.run('edit.delete');
  file.setSelection(0, 100);
  const action = { type: 'effect', effect: 'amplify', values: { left: 6 } } as const;
  await app.favorites!.apply({ id: 'louder', name: 'Louder', shortcut: '', action });
  expect(app.favorites!.recordedSteps()).toMatchObject([
    { command: 'edit.delete', select: { start: 0, end: 600, length: 1000 } },
    { effect: 'amplify', select: { start: 0, end: 100, length: 400 } },
  ]);
});

test('undone changes are not recorded, and redone ones are', async () => {
  const file = openAudio(app, [createChannel(1000, () => 0.5)]);
  const recorded = () =>
    app
      .favorites!.recordedSteps()
      .map((step) => [step.type === 'effect' ? step.effect : step.command, step.select]);
  await app.commands.run('fav.recordStart');
  await app.runEffect!('amplify', { values: {} });
  file.setSelection(0, 100);
  await app.commands.run('edit.delete');
  await app.commands.run('fx.reverse');
  file.history.goTo(1);
  expect(recorded()).toEqual([['amplify', null]]);
  file.history.redo();
  expect(recorded()).toMatchObject([
    ['amplify', null],
    ['edit.delete', { end: 100 }],
  ]);
  file.history.undo();
  file.setSelection(0, 0);
  await app.commands.run('fx.invert');
  expect(recorded()).toEqual([
    ['amplify', null],
    ['fx.invert', null],
  ]);
});

test('edits of a spectral selection are reported, and not recorded as edits of all frequencies', async () => {
  const notices = vi.fn();
  app.on('notice', notices);
  registerSpectral(app);
  app.prefs.set('spectralDisplay', true);
  const file = openAudio(app, [createChannel(48_000, (frame) => Math.sin(frame))]);
  await app.commands.run('fav.recordStart');
  const shape = { type: 'rect', t0: 10_000, t1: 20_000, f0: 5000, f1: 10_000 } as const;
  app.spectral!.set(file, { channels: [true], shapes: [shape] });
  await app.commands.run('edit.delete');
  expect(file.history.undoLabel).toBe('Delete');
  expect(app.favorites!.recordedSteps()).toEqual([]);
  await app.commands.run('fav.recordStop');
  expect(notices.mock.lastCall?.[0]).toContain('selected frequencies was not recorded');
});

test('a fade by its handle is recorded with its range, which the next step does not use', async () => {
  const file = openAudio(app, [createChannel(1000, () => 0.5)]);
  await app.commands.run('fav.recordStart');
  const fade = { type: 'command', command: 'fx.fadeIn', args: { curve: 0.5 } } as const;
  app.emit('manual-edit', file, fade, [0, 100]);
  await app.runEffect!('amplify', { values: {} });
  expect(app.favorites!.recordedSteps()).toMatchObject([
    { ...fade, select: { start: 0, end: 100 } },
    { effect: 'amplify', select: { start: 0, end: 0 } },
  ]);
});

test('edits that favorites cannot repeat are reported, unless they were undone', async () => {
  const notices = vi.fn();
  app.on('notice', notices);
  const file = openAudio(app, [createChannel(48_000, () => 0.5)]);
  await app.commands.run('fav.recordStart');
  file.setSelection(0, 100);
  await app.commands.run('edit.cut');
  await app.commands.run('edit.paste');
  file.history.undo();
  await app.commands.run('fx.reverse');
  void app.commands.run('fav.recordStop');
  await expect.poll(() => notices.mock.lastCall?.[0]).toMatch(/cannot repeat it: Cut\.$/);
  await userEvent.click(page.getByRole('button', { name: 'Discard' }));

  await app.commands.run('fav.recordStart');
  await app.commands.run('fx.invert');
  notices.mockClear();
  void app.commands.run('fav.recordStop');
  await userEvent.click(page.getByRole('button', { name: 'Discard' }));
  expect(notices).not.toHaveBeenCalled();
});

test('a favorite processes the channels that it was recorded on, and restores the enabled ones', async () => {
  const file = openAudio(
    app,
    [0.1, 0.2].map((level) => createChannel(1000, () => level)),
  );
  file.setChannelEnabled(1, false);
  await app.commands.run('fav.recordStart');
  await app.commands.run('fx.invert');
  await app.runEffect!('amplify', { values: {}, route: { in: [1, 1], out: [0, -1] } });
  const steps = app.favorites!.recordedSteps();
  const levels = () => file.state.channels.map((channel) => channel.toArray(500, 501)[0].toFixed(2));
  expect(levels()).toEqual(['0.20', '0.20']);

  file.setSelection(0, 0, { channels: [true, true] });
  file.history.undo();
  file.history.undo();
  const [invert, copyRight] = steps.map(({ select: _, ...action }) => ({
    id: 'x',
    name: 'X',
    shortcut: '',
    action,
  }));
  await app.favorites!.apply(invert);
  expect(levels()).toEqual(['-0.10', '0.20']);
  await app.favorites!.apply(copyRight);
  expect(levels()).toEqual(['0.20', '0.20']);
  expect(file.channelMask).toBeNull();

  file.history.undo();
  file.setChannelEnabled(0, false);
  await app.favorites!.apply({ ...copyRight, action: { ...copyRight.action, channels: undefined } });
  expect(levels()).toEqual(['-0.10', '0.20']);
});

test('a favorite keeps a changed shortcut, even if another command has its original one', async () => {
  const { id } = addFavorite(app.prefs, {
    name: 'Louder',
    shortcut: 'Alt+Y',
    action: { type: 'command', command: 'fx.invert' },
  });
  const command = favoriteCommand(id);
  app.commands.setShortcuts(command, ['Alt+U']);
  app.commands.setShortcuts('fx.invert', ['Alt+Y']);
  addFavorite(app.prefs, { name: 'Other', action: { type: 'command', command: 'fx.invert' } });
  await Promise.resolve();
  expect([app.commands.commandFor('Alt+U'), app.commands.commandFor('Alt+Y')]).toEqual([
    command,
    'fx.invert',
  ]);
  const index = listFavorites(app.prefs).findIndex((favorite) => favorite.id === id);
  expect(submenus.favoriteMenuItems(app)[index]).toMatchObject({ label: 'Louder', shortcut: 'Alt+U' });
});

test('a favorite continues on its file when another one has been opened meanwhile', async () => {
  const file = openAudio(app, [createChannel(1000, () => 0.5)]);
  const [first, second] = ['edit.delete', 'fx.silence'].map((command) => ({
    ...({ type: 'command', command } as const),
    select: { start: 0, end: 100, length: 1000, rate: file.sampleRate, mode: 'absolute' } as const,
  }));
  const applying = app.favorites!.apply({
    id: 'cut',
    name: 'Cut',
    shortcut: '',
    action: { type: 'sequence', steps: [first, second] },
  });
  const other = openAudio(app, [createChannel(1000, () => 0.5)]);
  expect(await applying).toBe(true);
  expect([file, other].map(({ length, history }) => [length, history.index])).toEqual([
    [900, 2],
    [1000, 0],
  ]);
});
