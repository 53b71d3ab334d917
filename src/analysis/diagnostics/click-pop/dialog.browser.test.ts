import { afterEach, expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { registerEffects } from '../../../effect-ui/registration';
import '../../../styles/base.css';
import { createChannel, createEditorApp, openAudio } from '../../../waveform/commands/test-app';
import { registerDiagnostics } from '../registration';
import { type ClickPopDialog, openClickPopDialog } from './dialog';

const rate = 48000;
const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true });
const tick = (number: number) => page.getByRole('checkbox', { name: `Repair click ${number}`, exact: true });
const caption = () => document.querySelector('.inline-job .caption')!.textContent;
const rows = () => [...document.querySelectorAll<HTMLTableRowElement>('tbody tr[tabindex]')];

/** Clicks from soft to loud in a little noise, ten a second. */
function record(late: number) {
  let noise = 1 + late;
  return createChannel(rate, (i) => {
    noise = (noise * 16807) % 2147483647;
    const place = (i - late) % 4800;
    const click = place >= 2400 && place < 2404 ? (0.02 + i / 200_000) * (place % 2 ? -1 : 1) : 0;
    return 0.2 * Math.sin(i / 20) + 0.1 * Math.sin(i / 7) + noise / 2147483647 / 200 + click;
  });
}

let dialog: ClickPopDialog | null = null;

afterEach(async () => {
  await userEvent.keyboard('{Escape}');
  await dialog?.closed;
});

function open(options?: Parameters<typeof openClickPopDialog>[2]) {
  const app = createEditorApp();
  const file = openAudio(app, [record(0), record(1000)]);
  dialog = openClickPopDialog(app, file, options);
  return { app, file, dialog };
}

test('the curves select which of the detected clicks are repaired', async () => {
  const { file, dialog } = open();
  await expect.poll(caption).toMatch(/clicks detected; \d+ above the Reject curve\.$/);
  expect(document.activeElement).toBe(button('Scan Again').element());
  const found = dialog.state.scan!.clicks.length;
  const { length } = dialog.state.list;
  expect(length).toBeGreaterThan(4);

  dialog.set({ detectMin: 150, detectAvg: 150, detectMax: 150 });
  expect(dialog.state.list.length).toBeLessThan(length);
  dialog.set({ verify: false, detectMin: 24, detectAvg: 30, detectMax: 60 });
  expect(dialog.state.chosen.size).toBe(dialog.state.list.length);
  dialog.set({ detectMin: 5 });
  expect(caption()).toBe('The Detect curve is below the last scan: scan again to find weaker clicks.');
  dialog.set({ detectMin: 24, runSize: 64 });
  expect(caption()).toBe('Settings changed: scan again to update the list.');

  await userEvent.click(tick(2));
  await userEvent.click(button(/^Repair \d+ Clicks$/));
  const repaired = length - 1;
  await expect.poll(caption).toBe(`Repaired ${repaired} clicks. 1 left unticked.`);
  expect(file.history.entries.at(-1)!.label).toBe(`Click/Pop Eliminator: Repair ${repaired} clicks`);
  expect(dialog.state.scan!.clicks.length).toBe(found - repaired);
  expect(rows().length).toBe(1);

  file.history.undo();
  await userEvent.click(tick(1));
  await userEvent.keyboard('{Enter}');
  await dialog.repair();
  expect(caption()).toBe('The file changed since the scan. Scan again before repairing.');
});

test('a click that looks like an onset is repaired when it is ticked again', async () => {
  const app = createEditorApp();
  let noise = 1;
  const file = openAudio(app, [
    createChannel(rate, (i) => {
      noise = (noise * 16807) % 2147483647;
      const at = i - 20_000;
      const knock = at >= 0 && at < 60 ? 0.4 * Math.exp(-at / 12) * Math.sin(0.9 * at) : 0;
      return 0.2 * Math.sin(i / 15) + 0.1 * Math.sin(i / 41) + noise / 2147483647 / 500 + knock;
    }),
  ]);
  dialog = openClickPopDialog(app, file);
  await expect.poll(() => dialog!.state.list.length).toBe(1);
  await dialog.repair();
  const left = '1 click left as it was. Possible onsets are repaired if you tick them again.';
  expect(caption()).toBe(left);
  // A change of the curves ticks it again, too.
  dialog.set({ detectMin: dialog.state.scan!.values.detectMin + 1 });
  await dialog.repair();
  expect(caption()).toBe(left);
  await userEvent.click(tick(1));
  await dialog.repair();
  expect(caption()).toBe('Repaired 1 click.');
});

test('a corner is moved by keys and by the pointer, for both curves at once', async () => {
  const { dialog } = open({ autoScan: false });
  const handle = (name: string) => page.getByRole('slider', { name, exact: true });
  const average = handle('Detect threshold at the average level');
  (average.element() as HTMLElement).focus();
  await userEvent.keyboard('{ArrowUp}{Shift>}{ArrowLeft}{/Shift}');
  expect(dialog.state.values).toMatchObject({ detectAvg: 31, levelAvg: -34 });
  const placeOf = (name: string) => handle(name).element().getBoundingClientRect();
  expect(placeOf('Reject threshold at the average level').x).toBe(
    average.element().getBoundingClientRect().x,
  );
  await userEvent.dragAndDrop(average, handle('Detect threshold at the maximum level'));
  expect(dialog.state.values.detectAvg).toBe(60);
  expect(dialog.state.values.levelAvg).toBeCloseTo(-12, 0);
});

test('only the channels that are on are scanned and filled', async () => {
  const { file, dialog } = open({ autoScan: false });
  file.setChannelEnabled(1, false);
  await dialog.scan();
  expect(rows().length).toBeGreaterThan(2);
  expect(new Set(rows().map((row) => row.cells[3].textContent))).toEqual(new Set(['L']));

  // Showing a click selects it, but the next scan still covers the whole file.
  const { length } = dialog.state.scan!.clicks;
  await userEvent.click(rows()[1].cells[2]);
  expect(file.selection.start).toBe(dialog.state.list[1].start);
  await userEvent.keyboard('{ArrowDown}');
  expect(file.selection.start).toBe(dialog.state.list[2].start);
  await userEvent.keyboard('{End}{ArrowUp}');
  expect(file.selection.start).toBe(dialog.state.list.at(-2)!.start);
  await dialog.scan();
  expect(dialog.state.scan!.clicks.length).toBe(length);

  const [, right] = file.state.channels;
  file.setSelection(1000, 1000 + 4097);
  await expect.element(button('Fill Single Click')).toBeDisabled();
  file.setSelection(1000, 1000 + 4096);
  await userEvent.click(button('Fill Single Click'));
  await expect.poll(caption).toBe('Filled 4096 samples. Scan again to update the list.');
  expect(file.state.channels[1].toArray()).toEqual(right.toArray());
});

test('the measured levels set the corners, and silence has none', async () => {
  const { file, dialog } = open({ autoScan: false });
  await dialog.scanLevels();
  expect(caption()).toBe('Levels: maximum -16 dB, average -17 dB, minimum -18 dB.');
  file.apply('Silence', { ...file.state, channels: [0, 1].map(() => createChannel(rate, () => 0)) });
  await dialog.scanLevels(true);
  expect(caption()).toBe('The audio is silent: no levels to measure.');
});

test('is repeated with the last values and without the dialog', async () => {
  const app = createEditorApp();
  registerEffects(app);
  registerDiagnostics(app);
  const file = openAudio(app, [record(0)]);
  app.lastCommand = { id: 'fx.clickPopEliminator' };
  await app.commands.run('edit.repeatNoDialog');
  expect(file.history.entries.at(-1)!.label).toBe('Click/Pop Eliminator (process)');
});
