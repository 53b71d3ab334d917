import { afterEach, expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import '../../styles/base.css';
import type { SampleChannel } from '../../audio/samples';
import { registerEffects } from '../../effect-ui/registration';
import { createChannel, createEditorApp, openAudio } from '../../waveform/commands/test-app';
import { createDiagnosticsPanel } from './panel';
import { registerDiagnostics } from './registration';

const rate = 48000;
const button = (name: string) => page.getByRole('button', { name, exact: true });
const rows = () => [...document.querySelectorAll<HTMLTableRowElement>('tbody tr[tabindex]')];
const caption = () => document.querySelector('.inline-job .caption')!.textContent;

afterEach(() => document.body.replaceChildren());

function openPanel(...channels: SampleChannel[]) {
  const app = createEditorApp();
  const file = openAudio(app, channels);
  const panel = createDiagnosticsPanel(app);
  panel.el.style.height = '800px';
  document.body.append(panel.el);
  panel.show!();
  return { app, file, panel };
}

/** Sound in every other second, from the second one on. */
const pauses = () => createChannel(5 * rate, (i) => (Math.floor(i / rate) % 2 ? 0.5 * Math.sin(i / 8) : 0));

const clipped = () =>
  createChannel(rate, (i) => 0.8 * Math.max(-1, Math.min(1, 1.5 * Math.sin((2 * Math.PI * 100 * i) / rate))));

test('silences are selected and deleted in one undo step, and the remaining ones move with the sound', async () => {
  const { app, file, panel } = openPanel(pauses());
  panel.select('deleteSilence');
  expect(app.prefs.get('diagnostics').effect).toBe('deleteSilence');
  await userEvent.click(button('Scan File'));
  await expect.poll(caption).toBe('3 silences found.');
  await userEvent.click(rows()[1]);
  expect(file.selection).toMatchObject({ start: 2 * rate + 480, end: 3 * rate - 480 });
  expect(file.cursor).toBe(2 * rate + 480);
  await userEvent.keyboard('{Shift>}{ArrowUp}{/Shift}');
  await expect.element(page.getByText('2 of 3 silences')).toBeVisible();
  await userEvent.keyboard('{Enter}');
  await expect.poll(caption).toBe('Delete 2 silences: done.');
  expect(file.history.entries.at(-1)!.label).toBe('Delete Silence: Delete 2 silences');
  expect(file.length).toBe(5 * rate - 42_720 - 37_440);
  // Otherwise the next effect would get only the rest of the silence.
  expect(file.hasSelection).toBe(false);
  expect(rows().map((row) => row.cells[1].textContent)).toEqual([
    app.formatTime(4 * rate + 480 - 42_720 - 37_440),
  ]);

  await userEvent.click(button('Mark All'));
  await expect.poll(caption).toBe('1 marker added.');
  expect(file.state.markers).toMatchObject([{ name: 'Silence 01' }]);
  expect(rows()[0]).toHaveTextContent('(marked)');
  await expect.element(button('Mark All')).toBeDisabled();
  file.history.undo();
  expect(caption()).toBe('The file changed. Scan again to update the list.');
  await expect.poll(() => rows().length).toBe(0);
});

test.each([
  [0, 'ArrowDown', ['true', 'false']],
  [2, 'ArrowUp', ['false', 'true']],
])('after an action on result %i, %s selects the one beside it', async (row, key, selected) => {
  const { panel } = openPanel(pauses());
  panel.select('deleteSilence');
  await userEvent.click(button('Scan File'));
  await expect.poll(() => rows().length).toBe(3);
  await userEvent.click(rows()[row]);
  await userEvent.keyboard('{Enter}');
  await expect.poll(() => rows().length).toBe(2);
  await userEvent.keyboard(`{${key}}`);
  expect(rows().map(({ ariaSelected }) => ariaSelected)).toEqual(selected);
});

test('a second repair of clipping uses the level after the first one, and lowers nothing more', async () => {
  const { file, panel } = openPanel(clipped());
  panel.select('declipper');
  await expect.element(page.getByText('Repair also changes the level of the whole scanned range by -3.0 dB')).toBeVisible(); // biome-ignore format: one text
  await userEvent.click(button('Scan File'));
  await expect.poll(caption).toBe('200 clipped runs found.');
  await userEvent.click(rows()[0]);
  await userEvent.click(button('Repair Selected'));
  await expect.poll(caption).toBe('Repair 1 clipped run: done. The scanned range was changed by -3.0 dB.');
  await userEvent.click(button('Repair All'));
  await expect.poll(caption).toBe('Repair 199 clipped runs: done.');
  const lowered = 0.8 * 10 ** (-3 / 20);
  const tops = Array.from({ length: 100 }, (_, i) =>
    Math.max(...file.state.channels[0].toArray(i * 480, (i + 1) * 480)),
  );
  expect(Math.min(...tops)).toBeGreaterThan(1.1 * lowered);
});

test('in a low panel, a scan can be started without scrolling', () => {
  const { panel } = openPanel(pauses());
  panel.select('deleteSilence');
  Object.assign(panel.el.style, { width: '308px', height: '300px' });
  const { x, y, width, height } = button('Scan File').element().getBoundingClientRect();
  expect(document.elementFromPoint(x + width / 2, y + height / 2)).toHaveTextContent('Scan File');
});

test('marked problems fit into a narrow panel, and their levels beside long times', async () => {
  const { app, panel } = openPanel(pauses());
  panel.el.style.width = '320px';
  panel.select('deleteSilence');
  await userEvent.click(button('Scan File'));
  await userEvent.click(button('Mark All'));
  await expect.poll(caption).toBe('3 markers added.');
  const { scrollWidth, clientWidth } = panel.el.querySelector('.virtual-table')!;
  expect(scrollWidth).toBe(clientWidth);
  app.prefs.set('timeFormat', 'smpte25');
  await expect.poll(() => rows()[0].cells[1].textContent).toBe('00:00:00:00');
  const cell = rows()[0].cells[4];
  const icon = cell.querySelector('.icon')!;
  expect(icon.getBoundingClientRect().right).toBeLessThan(cell.getBoundingClientRect().right);
});

test('results of a file that was changed in the background are not used', async () => {
  const { app, file } = openPanel(clipped());
  const other = openAudio(app, [clipped()], { name: 'other.wav' });
  app.activate(file);
  await userEvent.selectOptions(page.getByRole('combobox', { name: 'Diagnostic' }), 'Mark Audio');
  await userEvent.click(button('Scan File'));
  await expect.poll(caption).toBe('1 audio region found.');
  app.activate(other);
  file.apply('Cut', { ...file.state, channels: [file.state.channels[0].slice(0, 100)] });
  app.activate(file);
  const { state } = file;
  await userEvent.click(button('Mark All'));
  await expect
    .poll(caption)
    .toBe('The file changed since the scan. Scan again before acting on the results.');
  expect(file.state).toBe(state);
});

test('the caption is cleared when the file is closed or another diagnostic is chosen', async () => {
  const { app, file, panel } = openPanel(pauses());
  openAudio(app, [pauses()], { name: 'other.wav' });
  app.activate(file);
  panel.select('deleteSilence');
  await userEvent.click(button('Scan File'));
  await expect.poll(caption).toBe('3 silences found.');
  panel.select('markAudio');
  expect(caption()).toBe('');
  await userEvent.click(button('Scan File'));
  await expect.poll(caption).toBe('2 audio regions found.');
  await app.closeDocument(file);
  expect(caption()).toBe('');
});

test('the same selection can be scanned again after a look at a result', async () => {
  const { file, panel } = openPanel(pauses());
  panel.select('deleteSilence');
  file.setSelection(0, 4 * rate);
  await userEvent.click(button('Scan Selection'));
  await expect.poll(caption).toBe('2 silences found.');
  await userEvent.click(rows()[1]);
  await userEvent.click(button('Scan Selection'));
  expect(file.selection).toMatchObject({ start: 0, end: 4 * rate });
});

test('playback and commands ignore the selection of a click that is shown', async () => {
  const { app, file, panel } = openPanel(clipped());
  const menu = document.body.appendChild(document.createElement('button'));
  panel.select('declipper');
  file.setSelection(0, 4800);
  await userEvent.click(button('Scan File'));
  await expect.poll(() => rows().length).toBeGreaterThan(1);
  const play = () => app.commands.run('transport.play');
  for (const goOn of [() => menu.focus(), play, () => userEvent.keyboard(' ')]) {
    await userEvent.click(rows()[1]);
    expect(file.selection.end).toBeLessThan(4800);
    await goOn();
    expect(file.selection).toMatchObject({ start: 0, end: 4800 });
  }
});

test('a scan restores the selection of its file after a scan of another one', async () => {
  const { app, file, panel } = openPanel(pauses());
  const scan = async () => {
    await userEvent.click(button('Scan File'));
    await expect.poll(caption).toBe('3 silences found.');
  };
  panel.select('deleteSilence');
  await scan();
  await userEvent.click(rows()[1]);
  openAudio(app, [pauses()], { name: 'Other.wav' });
  await scan();
  app.activate(file);
  await scan();
  expect(file.hasSelection).toBe(false);
});

test('without another selection, a shown result can be scanned', async () => {
  const { file, panel } = openPanel(pauses());
  panel.select('markAudio');
  await userEvent.click(button('Scan File'));
  await expect.poll(() => rows().length).toBeGreaterThan(1);
  await userEvent.click(rows()[1]);
  const { selection } = file;
  panel.select('deleteSilence');
  await userEvent.click(button('Scan Selection'));
  await expect.poll(caption).toBe('No silences found.');
  expect(file.selection).toEqual(selection);
});

test('a scan can be cancelled', async () => {
  const minute = createChannel(60 * rate, (i) => Math.sin(i / 30) * Math.sin(i / 7));
  const channel = minute.concat(...Array.from({ length: 30 }, () => minute));
  const { panel } = openPanel(channel, channel);
  panel.select('declicker');
  await userEvent.click(button('Scan File'));
  await expect.element(button('Scan File')).toBeDisabled();
  panel.select('markAudio');
  await expect.element(page.getByRole('combobox', { name: 'Diagnostic' })).toHaveValue('declicker');
  await userEvent.click(button('Cancel'));
  await expect.poll(caption).toBe('Scan cancelled.');
  await expect.element(button('Scan File')).toBeEnabled();
});

test('the commands of the effects open the panel, and their values still apply the effect', async () => {
  const app = createEditorApp();
  registerEffects(app);
  registerDiagnostics(app);
  const file = openAudio(app, [pauses()]);
  await app.commands.run('fx.deleteSilence', { values: { keep: 0 } });
  expect([file.dirty, app.lastCommand]).toEqual([false, null]);
  await app.runEffect!('deleteSilence', { values: { keep: 0 } });
  expect(file.length).toBe(2 * rate + 4 * 480);
});
