import { beforeEach, describe, expect, onTestFinished, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import type { AudioDocument } from '../audio/audio-document';
import type { App } from '../core/app';
import { mainMenu } from '../core/main-menu';
import { buildElement } from '../core/ui/element';
import { buildMenuItems } from '../core/ui/menu-items';
import { createChannel, openAudio } from '../waveform/commands/test-app';
import { buildPropertySection, propertySections } from './property-sections';
import { createAppWithPanels, nextFrame } from './test-panels';

let app: App;
let file: AudioDocument;

async function open(panel: string): Promise<void> {
  app = await createAppWithPanels(panel);
  const channel = createChannel(480_000, () => 0);
  file = openAudio(app, [channel, channel]);
  await nextFrame();
}

describe('History', () => {
  beforeEach(async () => {
    await open('history');
    for (const label of ['Cut', 'Fade In', 'Amplify']) file.apply(label, { ...file.state });
    await nextFrame();
  });

  const lines = () => [...document.querySelectorAll('[role=option]')];
  const state = () =>
    lines().map(
      (line) =>
        (line.ariaSelected === 'true' ? '>' : '') +
        line.textContent!.trim() +
        (line.matches('.future') ? '?' : ''),
    );

  test('a click or the arrow keys go to a step, and a new edit replaces only the later ones', async () => {
    const [, cut] = lines();
    await userEvent.click(cut);
    await nextFrame();
    expect(state()).toEqual(['Open', '>Cut', 'Fade In?', 'Amplify?']);
    await userEvent.keyboard('{ArrowDown}{ArrowDown}{ArrowDown}{ArrowUp}');
    expect(state()).toEqual(['Open', 'Cut', '>Fade In', 'Amplify?']);
    file.apply('Reverse', { ...file.state });
    await nextFrame();
    expect(state()).toEqual(['Open', 'Cut', 'Fade In', '>Reverse']);
    expect(lines()[1]).toBe(cut);
    await expect.element(page.getByText('3 Undo')).toBeVisible();
  });

  test('steps that the browser has translated stay so during a recording', async () => {
    lines()[3].lastChild!.textContent = 'Verstärken';
    file.history.amend({ ...file.state });
    await nextFrame();
    expect(state()).toEqual(['Open', 'Cut', 'Fade In', '>Verstärken']);
  });

  test('the history is cleared only after a confirmation', async () => {
    const clear = page.getByRole('button', { name: 'Clear history' });
    await userEvent.click(clear);
    await userEvent.keyboard('{Enter}');
    expect(file.history.entries.length).toBe(4);
    await userEvent.click(clear);
    await userEvent.click(page.getByRole('button', { name: 'Clear', exact: true }));
    await expect.poll(state).toEqual(['>Amplify']);
    await expect.element(clear).toBeDisabled();
  });
});

describe('Properties', () => {
  beforeEach(() => open('properties'));

  const name = page.getByRole('textbox', { name: 'File name' });

  test('the file can be renamed, but not to an empty name, also during a recording', async () => {
    await expect.element(page.getByText('3.66 MB')).toBeVisible();
    await userEvent.fill(name, 'New');
    file.history.amend({ ...file.state });
    await nextFrame();
    await userEvent.keyboard(' take.wav{Enter}');
    expect(file.name).toBe('New take.wav');
    await userEvent.fill(name, ' ');
    await userEvent.tab();
    await expect.element(name).toHaveValue('New take.wav');
    await userEvent.fill(name, 'Slip');
    await userEvent.keyboard('{Escape}{Tab}');
    expect(file.name).toBe('New take.wav');
  });

  test('sections with the same title collapse together, and stay so', async () => {
    propertySections.add(() =>
      buildElement('div', buildPropertySection('Video', [['Frame Rate', '25 fps']])),
    );
    onTestFinished(() => propertySections.clear());
    app.emit('active', app.active);
    await userEvent.click(page.getByRole('button', { name: 'Video' }));
    app.emit('active', app.active);
    await nextFrame();
    await expect.element(page.getByText('25 fps')).not.toBeVisible();
    expect(app.prefs.get('propertiesCollapsed')).toEqual(['Video']);
  });
});

describe('Selection/View', () => {
  beforeEach(() => open('selection'));

  const field = (name: string) => page.getByRole('textbox', { name });

  test.each([
    ['Selection duration', '0:01', { start: 96_000, end: 144_000 }, 96_000],
    ['Selection end', '1', { start: 48_000, end: 96_000 }, 48_000],
    ['Selection start', 'abc', { start: 0, end: 0 }, 96_000],
  ])('%s %s typed with the cursor at 2 s', async (name, text, selection, cursor) => {
    file.setCursor(96_000);
    await userEvent.fill(field(name), text);
    await userEvent.keyboard('{Enter}');
    expect([file.selection, file.cursor]).toMatchObject([selection, cursor]);
    // The focus must not stay in the field, since Space is for playback.
    expect(document.activeElement).toBe(document.body);
  });

  test('start and end of a later selection are typed one after the other', async () => {
    file.setSelection(0, 48_000);
    for (const [name, text] of [
      ['Selection start', '2'],
      ['Selection end', '3'],
    ]) {
      await userEvent.fill(field(name), text);
      await userEvent.keyboard('{Enter}');
    }
    expect([file.selection, file.cursor]).toMatchObject([{ start: 96_000, end: 144_000 }, 96_000]);
  });

  test('a view keeps its width when its start changes, and has at least 16 frames', async () => {
    file.setView(0, 48_000);
    await userEvent.fill(field('View start'), '2{Enter}'.slice(0, 1));
    await userEvent.keyboard('{Enter}');
    expect(file.view).toMatchObject({ start: 96_000, end: 144_000 });
    await userEvent.fill(field('View duration'), '0');
    await userEvent.keyboard('{Enter}');
    expect(file.view).toMatchObject({ start: 96_000, end: 96_016 });
  });

  test('an unchanged text keeps its exact frame', async () => {
    app.prefs.set('timeFormat', 'smpte30');
    file.setSelection(48_500, 96_700);
    await expect.poll(() => field('Selection start').element()).toHaveProperty('value', '00:00:01:00');
    await userEvent.click(field('Selection start'));
    await userEvent.keyboard('{Enter}');
    expect(file.selection).toMatchObject({ start: 48_500, end: 96_700 });
  });
});

test('a registered panel is in the Window menu and can be opened there', async () => {
  const app = await createAppWithPanels('files');
  app.registerPanel({ id: 'meter', title: 'Meter', create: () => ({ el: buildElement('div') }) });
  const menu = mainMenu.find(({ label }) => label === 'Window')!;
  expect(buildMenuItems(app, menu.submenu)).toContainEqual(
    expect.objectContaining({ id: 'window.meter', label: 'Meter', checked: false }),
  );
  await app.commands.run('window.meter');
  expect(app.dock!.isVisible('meter')).toBe(true);
});
