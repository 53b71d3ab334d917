/*
 * Runs the editors for hiss reduction, noise reduction and dereverberation in a real browser,
 * through their visible controls. Each test opens an editor with showEditor, works its buttons,
 * sliders or graph, and then checks the effect values, the status text or the document. The tests
 * share one app, so preferences, spies and the replaced file service belong to the same object
 * throughout. The locators are looked up again at each use and therefore follow the editor that is
 * on the page.
 */
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import '../../styles/base.css';
import type { FileService } from '../../core/file-service';
import { drag } from '../../core/ui/test-pointer';
import { parseNoisePrint } from '../../effects/noise-print';
import type { CurvePoint } from '../../effects/params';
import { createChannel, createEditorApp, openAudio } from '../../waveform/commands/test-app';
import { editorStage } from './test-editor';

const app = createEditorApp();
const showEditor = editorStage(app);
const button = (name: string) => page.getByRole('button', { name, exact: true });
const point = (number: number) => page.getByRole('slider', { name: `Threshold point ${number}` });
const status = page.getByRole('status');

/**
 * The sine of a squared index gives a noise-like signal that is the same on every run. Its peak is
 * 0.02, and the length is seconds times rate, so 45 s at 8000 Hz makes 360,000 samples.
 */
function openNoise(seconds: number, rate = 8000) {
  const noise = createChannel(seconds * rate, (i) => 0.02 * Math.sin(i * i));
  return openAudio(app, [noise], { sampleRate: rate });
}

test('captures a noise floor from the first seconds, edits and resets it', async () => {
  // The spy has to be in place before the capture, which is what raises the notice. The 45 s
  // document is longer than the 30 s that a capture uses.
  const notices = vi.spyOn(app, 'notify');
  const hiss = showEditor('hissReduction', { doc: openNoise(45) });
  // A function, so that each call reads the current points and not those from when the editor
  // opened.
  const floor = () => hiss.values.floorLeft as readonly CurvePoint[];
  // With nothing captured yet there is no floor to drop, so the button that returns to tracking
  // starts out disabled.
  await expect.element(button('Track the noise floor automatically')).toBeDisabled();
  await button('Capture Noise Floor').click();
  await expect.element(status).toHaveTextContent('Using the captured noise floor');
  expect(notices).toHaveBeenCalledWith('Only the first 30 s of the selection were used for the noise floor.');
  // The document has one channel, so the left floor also serves as the right one, and there is no
  // channel to choose in the graph.
  expect(hiss.values.floorRight).toEqual(floor());
  expect(page.getByRole('combobox', { name: 'Channel shown' }).query()).toBeNull();

  await userEvent.selectOptions(page.getByRole('combobox', { name: 'Graph scale' }), 'Logarithmic');
  const before = floor();
  // The event goes straight to the element and is handled synchronously, so floor() can be read on
  // the next line. It does not bubble, so the handle itself must listen for it.
  page
    .getByRole('slider', { name: 'Point 3 of' })
    .element()
    .dispatchEvent(new KeyboardEvent('keydown', { key: 'ArrowUp', shiftKey: true }));
  // Point 3 has index 2. Taking its new g over into the old list shows that its frequency and all
  // the other points stayed as they were.
  expect(floor()).toEqual(before.with(2, { ...before[2], g: floor()[2].g }));
  expect(floor()[2].g - before[2].g).toBeCloseTo(1);

  await button('Track the noise floor automatically').click();
  expect(hiss.values).toMatchObject({ floorLeft: [], floorRight: [] });
  await expect.element(status).toHaveTextContent('Tracking the noise floor automatically');
});

test('points of the threshold keep their order and limits', async () => {
  // At 48 kHz the audio band reaches 24 kHz, so the limit of 20 kHz seen below does not come from
  // the sample rate.
  const reduction = showEditor('noiseReduction', { doc: openNoise(1, 48_000) });
  const curve = () => reduction.values.curve as readonly CurvePoint[];
  await userEvent.selectOptions(page.getByRole('combobox', { name: 'Frequency scale' }), 'Logarithmic');
  expect(app.prefs.get('nrGraphScale')).toBe('log');

  // The pointer ends far above and to the right of where it started, yet the first point keeps its
  // 20 Hz and its level stops at 30.
  await drag(point(1).element(), [6, 6], [100, -400]);
  expect(curve()[0]).toEqual({ f: 20, g: 30 });
  const plot = page.getByRole('group', { name: 'Noise print and reduction threshold' });
  const { clientWidth: width } = plot.element();
  await plot.click({ position: { x: width / 2, y: 100 } });
  // This click lands one pixel beside the new point. It must not add a second one there, so the
  // curve has three points and the focus is on the middle one.
  await plot.click({ position: { x: width / 2 + 1, y: 30 } });
  expect(curve()).toHaveLength(3);
  expect(document.activeElement).toBe(point(2).element());
  await drag(point(2).element(), [6, 6], [2000, 6]);
  // A point cannot pass its neighbour: dragged far to the right, it stops a factor of 1.01 below
  // the last point, at about 19,802 Hz.
  expect(curve()[1].f).toBeCloseTo(20_000 / 1.01, 0);
  // The key goes to whatever has the focus, which is still the dragged point, so the two end
  // points remain.
  await userEvent.keyboard('{Delete}');
  expect(curve()).toHaveLength(2);
});

test('saves and loads a noise print, and rejects invalid ones', async () => {
  const doc = openNoise(1);
  const saved: Blob[] = [];
  // The picker below reads this variable when it is called, so assigning a new file decides what
  // the next click on the load button receives.
  let chosen = new File([], '');
  app.files = {
    pickLocalFiles: async () => [chosen],
    // The void operator drops the new length that push returns, so the promise resolves to
    // nothing.
    downloadBlob: async (data: Blob) => void saved.push(data),
  } as Partial<FileService> as FileService;
  const notices = vi.spyOn(app, 'notify');
  showEditor('noiseReduction', { doc });
  await expect.element(status).toHaveTextContent('Noise print: none');

  // A transform of 256 has 256 / 2 + 1 = 129 bins, which is the length of this channel. With the
  // size of 300 used first, the same data do not fit.
  const print = { type: 'quavelle-noise-print', rate: 8000, seconds: 4.5, channels: [Array(129).fill(1e-6)] };
  chosen = new File([JSON.stringify({ ...print, fftSize: 300 })], 'odd.json');
  await button('Load a noise print from a file').click();
  // Loading is asynchronous, so the notice may come some time after the click has finished.
  await vi.waitFor(() =>
    expect(notices).toHaveBeenCalledWith('This file is not a noise print saved by Quavelle.', {
      error: true,
    }),
  );
  // A rejected file must leave the document without a print.
  expect(doc.noisePrint).toBeNull();
  chosen = new File([JSON.stringify({ ...print, fftSize: 256 })], 'print.json');
  await button('Load a noise print from a file').click();
  await expect.element(status).toHaveTextContent('Noise print: 4.50 s, 1 channel, FFT 256');
  await button('Save the noise print to a file').click();
  // Parsing the saved text again checks the whole round trip, from the file that was loaded to the
  // one that is written.
  expect(parseNoisePrint(await saved[0].text()).channels).toEqual(doc.noisePrint!.channels);
});

test('Auto Gain of DeReverb disables the manual gain', async () => {
  showEditor('dereverb');
  const gain = page.getByRole('slider', { name: 'Gain' });
  // Checked first, so that the disabled state below is known to come from the checkbox.
  await expect.element(gain).toBeEnabled();
  await page.getByRole('checkbox', { name: 'Auto Gain' }).click();
  await expect.element(gain).toBeDisabled();
});
