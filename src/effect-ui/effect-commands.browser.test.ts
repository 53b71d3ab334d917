import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import type { App } from '../core/app';
import { createChannel, createEditorApp, openAudio } from '../waveform/commands/test-app';
import { registerEffects } from './registration';

function createApp(): App {
  const app = createEditorApp();
  registerEffects(app);
  return app;
}

/** The frames of every channel from one frame up to another. */
function samples(app: App, from: number, to: number): number[][] {
  const { channels } = (app.active as ReturnType<typeof openAudio>).state;
  return channels.map((channel) => Array.from(channel.toArray(from, to), (x) => Math.round(x * 1e4) / 1e4));
}

test('an effect is applied from its dialog as one undo step, and repeated without it', async () => {
  const app = createApp();
  const file = openAudio(app, [createChannel(1000, () => 0.1), createChannel(1000, () => 0.2)]);
  file.setSelection(100, 200);
  const applied = vi.fn();
  app.on('fx-applied', applied);

  const running = app.commands.run('fx.amplify');
  await userEvent.click(page.getByRole('spinbutton', { name: 'Left' }));
  await userEvent.keyboard('6.02{Enter}');
  await userEvent.click(page.getByRole('button', { name: 'Apply' }));
  expect(await running).toBe(true);
  expect(samples(app, 99, 101)).toEqual([
    [0.1, 0.1995],
    [0.2, 0.3991],
  ]);
  expect(file.history.entries.at(-1)!.label).toBe('Amplify');
  expect(applied.mock.lastCall![0]).toMatchObject({
    effect: 'amplify',
    values: { left: 6 },
    before: [100, 200],
  });
  expect(app.statusMessage).toBe('Amplify applied');

  await app.commands.run('edit.repeatNoDialog');
  expect(samples(app, 199, 201)[0]).toEqual([0.3981, 0.1]);
});

test('undoing an effect that changed the length restores the selection', async () => {
  const app = createApp();
  const file = openAudio(app, [createChannel(48_000, () => 0.1)]);
  file.setSelection(8000, 16_000);
  await app.runEffect!('stretchPitch', { values: { stretch: 200 } });
  expect(file.selection).toMatchObject({ start: 8000, end: 24_000 });
  file.history.undo();
  expect(file.selection).toMatchObject({ start: 8000, end: 16_000 });
  file.history.redo();
  expect(file.selection).toMatchObject({ start: 8000, end: 24_000 });

  file.setSelection(100, 200);
  await app.runEffect!('amplify', { values: { left: 6 } });
  file.history.undo();
  expect(file.selection).toMatchObject({ start: 100, end: 200 });
});

test('the channel map swaps channels, and is remembered', async () => {
  const app = createApp();
  const answer = async (name: string) => {
    await userEvent.click(page.getByRole('button', { name, exact: true }));
  };
  const file = openAudio(app, [createChannel(1000, () => 0.5), createChannel(1000, () => 0)]);
  const running = app.commands.run('fx.amplify');
  await answer('Channel map');
  await userEvent.selectOptions(page.getByLabelText('Effect left input'), 'File R');
  await userEvent.selectOptions(page.getByLabelText('Effect right input'), 'File L');
  await expect.element(page.getByText('In: R, L | Out: L, R')).toBeVisible();
  await answer('Apply');
  await running;
  expect(samples(app, 500, 501)).toEqual([[0], [0.5]]);
  await app.commands.run('fx.amplify', { repeat: true });
  expect(samples(app, 500, 501)).toEqual([[0.5], [0]]);
  // A disabled channel stays unchanged, regardless of the map.
  file.setChannelEnabled(1, false);
  await app.commands.run('fx.amplify', { repeat: true });
  expect(samples(app, 500, 501)).toEqual([[0.5], [0]]);
  file.setChannelEnabled(1, true);

  const again = app.commands.run('fx.amplify');
  await expect.element(page.getByText('In: R, L | Out: L, R')).toBeVisible();
  await answer('Channel map');
  await answer('Reset');
  await answer('Apply');
  await again;
  const last = app.commands.run('fx.amplify');
  await expect.element(page.getByText('In: L, R | Out: L, R')).toBeVisible();
  await userEvent.keyboard('{Escape}');
  expect(await last).toBe(false);
});

test('effects are disabled during a recording into the file', async () => {
  const app = createApp();
  const document = openAudio(app, [createChannel(1000, () => 0.5)]);
  app.recorder = { document } as App['recorder'];
  const enabled = ['fx.amplify', 'fx.fadeIn', 'fx.invert', 'fx.loudnessMeter'].filter((id) =>
    app.commands.isEnabled(id),
  );
  expect(enabled).toEqual(['fx.loudnessMeter']);
  expect(await app.runEffect!('amplify', { values: { left: 6 } })).toBe(false);
  expect(document.dirty).toBe(false);
});

test('an edit during processing is kept, and the effect is not applied', async () => {
  const app = createApp();
  const file = openAudio(app, [createChannel(1000, () => 0.5)]);
  const notices = vi.fn();
  app.on('notice', notices);
  const running = app.runEffect!('amplify', { values: { left: 6 } });
  await app.commands.run('fx.invert');
  expect(await running).toBe(false);
  expect(notices.mock.lastCall![0]).toBe(
    'Amplify was not applied because the file changed while it was processing.',
  );
  expect(file.history.entries.map(({ label }) => label)).toEqual(['Open', 'Invert']);
});

test('the selection shrinks along with the audio', async () => {
  const app = createApp();
  const file = openAudio(app, [createChannel(96_000, (i) => (i < 48_000 ? 0.5 : 0))]);
  file.setSelection(1000, 96_000);
  await app.commands.run('fx.deleteSilence', { values: {} });
  expect(file.length).toBeLessThan(90_000);
  expect([file.selection.start, file.selection.end]).toEqual([1000, file.length]);
});

test('the selection stays when only one of two channels is stretched', async () => {
  const app = createApp();
  const file = openAudio(
    app,
    [0.5, 0.5].map((level) => createChannel(4000, () => level)),
  );
  file.setSelection(1000, 2000, { channels: [true, false] });
  await app.commands.run('fx.stretchPitch', { values: { algorithm: 2, stretch: 200 } });
  expect(file.selection).toMatchObject({ start: 1000, end: 2000 });
});

test('a meter is never applied, and an existing command of an effect is kept', async () => {
  const app = createEditorApp();
  const scan = vi.fn();
  app.commands.register({ id: 'fx.declicker', label: 'Scan', run: scan });
  registerEffects(app);
  const file = openAudio(app, [createChannel(1000, () => 0.5)]);
  expect(await app.runEffect!('loudnessMeter', { repeat: true })).toBe(false);
  await app.commands.run('fx.declicker');
  expect(scan).toHaveBeenCalledOnce();
  expect(file.dirty).toBe(false);
});

test('levels and channels change without a dialog', async () => {
  const app = createApp();
  const file = openAudio(app, [createChannel(5, () => 0.2), createChannel(5, () => -0.4)]);
  await app.commands.run('fx.normalizePeak', { peak: 0 });
  expect(samples(app, 0, 1)).toEqual([[0.5], [-1]]);
  expect(file.history.entries.at(-1)!.label).toBe('Normalize to 0 dB');
  await app.commands.run('fx.fadeIn');
  expect(samples(app, 0, 5)[0]).toEqual([0, 0.125, 0.25, 0.375, 0.5]);
  file.setChannelEnabled(0, false);
  await app.commands.run('fx.toMono');
  expect(samples(app, 4, 5)).toEqual([[-0.25]]);
  expect(file.selection.channels).toEqual([true]);
  expect(['fx.toMono', 'fx.toStereo'].map((id) => app.commands.isEnabled(id))).toEqual([false, true]);

  const silent = openAudio(app, [createChannel(5, () => 0)]);
  await app.commands.run('fx.normalizePeak');
  expect(silent.dirty).toBe(false);
});
