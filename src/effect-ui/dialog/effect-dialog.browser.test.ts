import { afterEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import '../../styles/base.css';
import type { FileService } from '../../core/file-service';
import { getLoadedImpulse } from '../../effects/impulses/loaded-impulses';
import { effectRegistry, getEffect } from '../../effects/registry';
import { createChannel, createEditorApp, openAudio } from '../../waveform/commands/test-app';
import { saveUserPreset, userPresets } from '../presets';
import { openEffectDialog } from './effect-dialog';

const amplify = getEffect('amplify')!;
const button = (name: string) => page.getByRole('button', { name, exact: true });
const presets = page.getByRole('combobox', { name: 'Presets' });
const left = page.getByRole('slider', { name: 'Left' });

afterEach(() => userEvent.keyboard('{Escape}{Escape}'));

function openFile() {
  const app = createEditorApp();
  const file = openAudio(
    app,
    // Long enough for a slow machine.
    [0, 1].map(() => createChannel(480_000, (i) => 0.5 * Math.sin(i / 20))),
  );
  return { app, file };
}

test('a preset is saved, recognized and deleted, and typing its name does not operate the dialog', async () => {
  const { app } = openFile();
  const answer = openEffectDialog(app, amplify, { values: {} });
  const offered = () => (presets.element() as HTMLSelectElement).selectedOptions[0].label;
  expect(offered()).toBe('Default');
  await userEvent.click(left);
  await userEvent.keyboard('{Home}');
  expect(offered()).toBe('(Custom)');

  await userEvent.click(button('Save settings as a preset'));
  await userEvent.keyboard('{Escape}');
  await userEvent.click(button('Save settings as a preset'));
  await userEvent.keyboard('Default{Enter}');
  await expect.element(page.getByRole('alert')).toHaveTextContent('"Default" is a built-in preset.');
  await userEvent.fill(page.getByRole('textbox', { name: 'Preset name' }), 'Nothing <b>');
  await userEvent.keyboard('{Enter}');
  expect(offered()).toBe('Nothing <b>');
  expect(document.activeElement).toBe(button('Save settings as a preset').element());

  await userEvent.selectOptions(presets, 'Default');
  await expect.element(button('Delete preset')).toBeDisabled();
  await userEvent.selectOptions(presets, 'Nothing <b>');
  await userEvent.click(button('Delete preset'));
  expect(offered()).toBe('(Custom)');
  await userEvent.click(button('Apply'));
  expect(await answer).toMatchObject({ left: -96, right: -96 });
});

test('deletes the chosen one of several presets with equal values', async () => {
  const { app } = openFile();
  const names = ['Before', 'Quiet', 'Soft'];
  for (const name of names) saveUserPreset(app.prefs, amplify, name, {});
  void openEffectDialog(app, amplify, { values: {} });
  await userEvent.selectOptions(presets, 'Quiet');
  await expect.element(presets).toHaveDisplayValue('Quiet');
  await userEvent.click(button('Delete preset'));
  await expect.element(presets).toHaveDisplayValue('Default');
  expect(userPresets(app.prefs, 'amplify').map(({ name }) => name)).toEqual(['Before', 'Soft']);
});

test('the preview plays every change, until playback stops for any reason', async () => {
  const { app, file } = openFile();
  const drafts = vi.fn();
  app.on('effect-values', drafts);
  const play = vi.spyOn(app.engine, 'play');
  // The preview plays the selection even if playback skips it.
  app.prefs.set('skipSelection', true);
  file.setSelection(0, 450_000);
  const answer = openEffectDialog(app, amplify, { values: {} });
  await userEvent.click(button('Preview'));
  expect(play).toHaveBeenCalledWith(expect.objectContaining({ from: 0, skip: null }));
  expect(app.previewFx).toMatchObject([{ key: 'preview:amplify', enabled: true }]);
  await expect.poll(() => app.engine.meters.master[0]).toBeGreaterThan(0.4);
  await userEvent.click(left);
  await userEvent.keyboard('{Home}');
  await expect.poll(() => app.engine.meters.master[0]).toBeLessThan(0.01);
  expect(drafts.mock.lastCall![0].values.left).toBeLessThan(-90);

  await userEvent.click(button('Effect power'));
  await expect.poll(() => app.engine.meters.master[0]).toBeGreaterThan(0.4);
  await userEvent.click(button('Loop preview'));
  expect(app.engine).toMatchObject({ playing: true, loop: null });
  app.stop();
  expect(app.previewFx).toBeNull();
  await expect.element(button('Preview')).toBeVisible();

  // Space plays, except in fields and on buttons.
  await userEvent.click(left);
  const playingAfter = async (keys: string) => {
    await userEvent.keyboard(keys);
    return app.engine.playing;
  };
  expect([await playingAfter(' '), await playingAfter(' ')]).toEqual([true, false]);
  (button('Effect power').element() as HTMLElement).focus();
  expect(await playingAfter(' ')).toBe(false);
  await userEvent.click(button('Preview'));
  await userEvent.keyboard('{Escape}');
  expect(await answer).toBeNull();
  expect(app.engine.playing).toBe(false);
  expect(app.previewFx).toBeNull();
  expect(drafts.mock.lastCall).toEqual([null]);
});

test.for(['noiseReduction', 'hissReduction'])(
  'the first Space in the dialog of %s starts the preview, and does not capture a new print',
  async (id) => {
    const { app } = openFile();
    void openEffectDialog(app, getEffect(id)!);
    const capture = vi.spyOn(app.commands, 'run');
    await userEvent.keyboard(' ');
    expect(app.engine.playing).toBe(true);
    expect(capture).not.toHaveBeenCalled();
  },
);

test('an impulse response that is loaded after the dialog has closed is not previewed', async () => {
  const { app } = openFile();
  const drafts = vi.fn();
  app.on('effect-values', drafts);
  let finishDecoding: (audio: object) => void;
  const decoded = new Promise((resolve) => {
    finishDecoding = resolve;
  });
  app.files = {
    pickLocalFiles: async () => [new File([], 'late.wav')],
    decodeAudioFile: () => decoded,
  } as unknown as FileService;
  const answer = openEffectDialog(app, getEffect('convolutionReverb')!);
  await userEvent.click(button('Load...'));
  await userEvent.keyboard('{Escape}');
  await answer;
  finishDecoding!({ sampleRate: 48000, channels: [Float32Array.of(1, 0.5)] });
  await expect.poll(() => getLoadedImpulse('late.wav')).not.toBeNull();
  expect(drafts).toHaveBeenLastCalledWith(null);
});

test('in a rack, every change is reported at once, and there is no separate preview', async () => {
  const { app } = openFile();
  const onChange = vi.fn();
  const onPower = vi.fn();
  const answer = openEffectDialog(app, amplify, {
    mode: 'edit',
    values: {},
    slotId: 's1',
    onChange,
    onPower,
  });
  await userEvent.click(left);
  await userEvent.keyboard('{End}');
  expect(onChange.mock.lastCall![0]).toMatchObject({ left: 48, right: 48 });
  await userEvent.click(button('Effect power'));
  expect(onPower).toHaveBeenCalledWith(false);
  await userEvent.click(button('Preview'));
  expect(app.previewFx).toBeNull();
  await expect.element(button('Channel map')).toBeDisabled();
  await userEvent.keyboard('{Escape}');
  expect(await answer).toBeNull();
});

test('an effect with tabs has its graph on one of them, and shows every parameter', async () => {
  const { app } = openFile();
  const dynamics = getEffect('dynamicsProcessing')!;
  void openEffectDialog(app, dynamics);
  const graph = page.getByText('Play audio through the effect');
  await expect.element(graph).toBeVisible();
  await userEvent.click(page.getByRole('tab').last());
  await expect.element(graph).not.toBeVisible();
  const shown = dynamics.params.filter(({ hidden, type }) => !hidden && type === 'number');
  for (const { label } of shown) {
    const control = page.getByRole('spinbutton', { name: label, includeHidden: true });
    expect(control.elements().length, label).toBeGreaterThan(0);
  }
});

test('the dialog of every effect opens and closes', async () => {
  const { app } = openFile();
  for (const effect of effectRegistry.values()) {
    const answer = openEffectDialog(app, effect);
    expect(document.querySelector('.fx-dialog h2')?.textContent).toBe(`Effect - ${effect.name}`);
    await new Promise(requestAnimationFrame);
    document.querySelector<HTMLElement>('.dialog-footer .button')!.click();
    expect(await answer).toBeNull();
  }
});
