import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { activeAudioDocument } from '../../audio/audio-document';
import type { SampleChannel } from '../../audio/samples';
import type { App } from '../../core/app';
import { openMenuOnLongPress } from '../../core/shell/long-press-menu';
import { buildElement } from '../../core/ui/element';
import { touch } from '../../core/ui/test-pointer';
import { getAnalysisPool } from '../../engine/analysis/pool';
import { createChannel } from '../commands/test-app';
import { createEditorOnPage, drag, nextFrames, showAudio } from '../view/test-view';
import { spectralLayerModule } from './display';
import { registerSpectral } from './registration';
import { getSpectralSelection, setSpectralSelection } from './selection';
import type { RectShape } from './shapes';

const rate = 48000;

async function createApp(): Promise<App> {
  const app = await createEditorOnPage();
  registerSpectral(app);
  await spectralLayerModule.load();
  app.prefs.set('spectralDisplay', true);
  return app;
}

const tones = (length: number, ...frequencies: number[]) =>
  createChannel(length, (i) =>
    frequencies.reduce((sum, frequency) => sum + 0.25 * Math.sin((2 * Math.PI * frequency * i) / rate), 0),
  );

/** The level of one frequency in dB relative to an amplitude of 0.25. */
function levelAt(channel: SampleChannel, frequency: number, from: number, to: number): number {
  let re = 0;
  let im = 0;
  channel.toArray(from, to).forEach((sample, i) => {
    re += sample * Math.cos((2 * Math.PI * frequency * i) / rate);
    im += sample * Math.sin((2 * Math.PI * frequency * i) / rate);
  });
  return 20 * Math.log10((8 * Math.hypot(re, im)) / (to - from));
}

const boxSelection = (t0: number, t1: number, f0: number, f1: number) => ({
  channels: [true],
  shapes: [{ type: 'rect' as const, t0, t1, f0, f1 }],
});

test('Delete removes only the selected frequencies, and undo restores them', async () => {
  const app = await createApp();
  const source = tones(10 * rate, 1500, 5000);
  const { doc } = await showAudio(app, [source]);
  setSpectralSelection(app, doc, boxSelection(2 * rate, 6 * rate, 1000, 2000));
  expect(doc.selection).toMatchObject({ start: 96_000, end: 288_000 });
  await app.commands.run('edit.delete');
  const [edited] = doc.state.channels;
  expect(edited.length).toBe(480_000);
  expect(levelAt(edited, 1500, 120_000, 264_000)).toBeLessThan(-60);
  expect(Math.abs(levelAt(edited, 5000, 120_000, 264_000))).toBeLessThan(0.01);
  expect(edited.toArray(0, 93_952)).toEqual(source.toArray(0, 93_952));
  expect(edited.toArray(290_048)).toEqual(source.toArray(290_048));
  app.commands.run('edit.undo');
  expect(doc.state.channels[0]).toBe(source);
  expect(getSpectralSelection(app, doc)).not.toBeNull();
  doc.setSelection(0, 100);
  expect(getSpectralSelection(app, doc)).toBeNull();
});

test('a fade handle fades all frequencies and keeps the spectral selection', async () => {
  const app = await createApp();
  const { doc, view } = await showAudio(app, [tones(4 * rate, 5000)]);
  setSpectralSelection(app, doc, boxSelection(0, 3 * rate, 1000, 2000));
  const handle = view.el.querySelector('.fade-handle[data-direction=in]')!;
  for (const key of ['ArrowRight', 'Enter']) handle.dispatchEvent(new KeyboardEvent('keydown', { key }));
  await expect.poll(() => doc.history.undoLabel).toBe('Fade In');
  expect(levelAt(doc.state.channels[0], 5000, 0, 1000)).toBeLessThan(-6);
  expect(getSpectralSelection(app, doc)).not.toBeNull();
});

test.each([
  ['a gain', 0.5],
  ['a function of the samples', (samples: Float32Array) => samples.map((sample) => sample / 2)],
])('other features change the selected frequencies by %s', async (_, processor) => {
  const app = await createApp();
  const { doc } = await showAudio(app, [tones(4 * rate, 1500, 5000)]);
  const spectral = app.spectral!;
  spectral.set(doc, boxSelection(0, 4 * rate, 1000, 2000));
  expect(await spectral.apply(doc, 'Halve', processor)).toBe(true);
  expect(doc.history.undoLabel).toBe('Halve');
  const [edited] = doc.state.channels;
  expect(levelAt(edited, 1500, 48_000, 144_000)).toBeCloseTo(-6.02, 1);
  expect(levelAt(edited, 5000, 48_000, 144_000)).toBeCloseTo(0, 1);
  spectral.clear();
  expect(spectral.selection()).toBeNull();
  expect(await spectral.apply(doc, 'Halve', processor)).toBe(false);
});

test('a channel that is disabled after the spectral selection is not edited', async () => {
  const app = await createApp();
  const source = tones(rate, 1500);
  const { doc } = await showAudio(app, [source, source]);
  setSpectralSelection(app, doc, { ...boxSelection(0, rate, 1000, 2000), channels: [true, true] });
  await app.commands.run('channel.right');
  await app.commands.run('edit.delete');
  expect(doc.state.channels.map((channel) => channel === source)).toEqual([false, true]);
  await app.commands.run('channel.all');
  expect(getSpectralSelection(app, doc)?.channels).toEqual([true, true]);
});

test('edits are restricted to the spectral selection, or rejected if that fails', async () => {
  const app = await createApp();
  const { doc } = await showAudio(app, [tones(20 * rate, 1500, 5000)]);
  setSpectralSelection(app, doc, boxSelection(0, doc.length, 1000, 2000));
  await app.commands.run('fx.silence');
  const [edited] = doc.state.channels;
  for (let at = rate; at < 19 * rate; at += rate) {
    expect(levelAt(edited, 1500, at, at + rate)).toBeLessThan(-60);
    expect(Math.abs(levelAt(edited, 5000, at, at + rate))).toBeLessThan(0.01);
  }
  const { state } = doc;
  const memory = vi.spyOn(Worker.prototype, 'postMessage').mockImplementation(() => {
    throw new RangeError('Array buffer allocation failed');
  });
  for (const level of ['error', 'warn'] as const) vi.spyOn(console, level).mockImplementation(() => {});
  await app.commands.run('fx.invert');
  memory.mockRestore();
  vi.restoreAllMocks();
  expect(doc.state).toBe(state);
  await expect.element(page.getByText(/Invert could not be kept to the selected frequencies/)).toBeVisible();

  app.prefs.set('spectralDisplay', false);
  await app.commands.run('fx.silence');
  expect(doc.state.channels[0].toArray().some(Boolean)).toBe(false);
});

test('one stroke of the healing brush removes a click in a zoomed view', async () => {
  const app = await createApp();
  const click = 1.5 * rate;
  const damaged = createChannel(3 * rate, (i) =>
    i >= click && i < click + 20 ? (i % 2 ? 0.9 : -0.9) : 0.25 * Math.sin((2 * Math.PI * 440 * i) / rate),
  );
  const { doc, view } = await showAudio(app, [damaged]);
  doc.setView(click - 2400.3, click + 2400.2);
  await nextFrames(2);
  app.setTool('heal');
  const x = view.xOf(click + 10);
  await drag(view.surface, [x, view.waveHeight + 4], [x, view.waveHeight + 50], [x, view.height - 2]);
  await expect.poll(() => doc.history.entries.at(-1)?.label).toBe('Spot Healing Brush');
  const energy = (channel: SampleChannel) => {
    const samples = channel.toArray(click - 960, click + 960);
    // The second difference acts as a high-pass filter.
    let sum = 0;
    for (let i = 2; i < samples.length; i++) sum += (samples[i] - 2 * samples[i - 1] + samples[i - 2]) ** 2;
    return 10 * Math.log10(sum);
  };
  expect(energy(doc.state.channels[0])).toBeLessThan(energy(damaged) - 20);
  expect(getSpectralSelection(app, doc)).toBeNull();
});

test('strokes of the healing brush are queued, and undo waits for them', async () => {
  const app = await createApp();
  const clicks = [0.5, 1, 1.5].map((second) => second * rate);
  const damaged = clicks.reduce(
    (channel, click) => channel.write(click, new Float32Array(20).fill(0.9)),
    tones(2 * rate, 440),
  );
  const { doc, view } = await showAudio(app, [damaged]);
  app.setTool('heal');
  for (const click of clicks) {
    const x = view.xOf(click);
    await drag(view.surface, [x, view.waveHeight + 4], [x, view.waveHeight + 50], [x, view.height - 2]);
  }
  await app.commands.run('edit.undo');
  expect([doc.history.entries.length, doc.history.index]).toEqual([4, 2]);
  const levels = clicks.map((click) => doc.state.channels[0].toArray(click + 5, click + 6)[0] > 0.8);
  expect(levels).toEqual([false, false, true]);
});

test('Auto Heal reconstructs the samples under a click and changes no others', async () => {
  const app = await createApp();
  const chord = tones(rate, 220, 277, 330);
  const click = 24_000;
  const damaged = chord.write(click, new Float32Array(48).fill(0.9));
  const { doc } = await showAudio(app, [damaged]);
  doc.setSelection(click, click + 48);
  await app.commands.run('fx.autoHeal');
  const healed = doc.state.channels[0].toArray();
  const clean = chord.toArray();
  expect(Math.max(...healed.map((sample, i) => Math.abs(sample - clean[i])))).toBeLessThan(0.01);
  healed.set(damaged.toArray(click, click + 48), click);
  expect(healed).toEqual(damaged.toArray());
});

test('Shift adds a marquee to the selection, and a click clears it and moves the playhead', async () => {
  const app = await createApp();
  const { doc, view } = await showAudio(app, [tones(100_000, 1000)]);
  const spoken = buildElement('div#live-region');
  document.body.append(spoken);
  app.setTool('marquee');
  const y = view.waveHeight + 20;
  await drag(view.surface, [100, y], [200, y + 40]);
  await drag(view.surface, [300, y], [400, y + 40], { shift: true });
  expect(getSpectralSelection(app, doc)?.shapes.length).toBe(2);
  expect(doc.selection).toMatchObject({ start: 10_000, end: 40_000 });
  await expect
    .poll(() => spoken.textContent)
    .toMatch(/^Spectral selection 0:00\.208 to 0:00\.833, .* Hz to .* Hz$/);
  // Beyond the upper edge, the drag selects up to the highest frequency, and continues in time.
  await drag(view.surface, [100, y], [200, 20], [300, 20]);
  const [{ t1, f1 }] = getSpectralSelection(app, doc)!.shapes as RectShape[];
  expect([Math.round(t1), f1]).toEqual([30_000, rate / 2]);
  await drag(view.surface, [600, y], [601, y]);
  expect(getSpectralSelection(app, doc)).toBeNull();
  expect([doc.hasSelection, doc.cursor]).toEqual([false, 60_000]);
  app.prefs.set('spectralDisplay', false);
  expect(app.tool).toBe('time');
});

test('a long press opens the menu and keeps the spectral selection', async () => {
  openMenuOnLongPress();
  const app = await createApp();
  const { doc, view } = await showAudio(app, [tones(100_000, 1000)]);
  app.setTool('marquee');
  setSpectralSelection(app, doc, boxSelection(0, 40_000, 500, 2000));
  await touch(view.surface, 'touchStart', [200, view.waveHeight + 40]);
  await touch(view.surface, 'touchMove', [204, view.waveHeight + 41]);
  await expect.element(page.getByRole('menuitem', { name: 'Deselect All' })).toBeVisible();
  await touch(view.surface, 'touchEnd');
  expect(getSpectralSelection(app, doc)?.shapes.length).toBe(1);
  await userEvent.keyboard('{Escape}');
});

test('a tone is drawn at its frequency, and tiles are cached for unchanged audio', async () => {
  const app = await createApp();
  app.prefs.set('theme', 'dark');
  app.prefs.set('spectralSettings', { ...app.prefs.get('spectralSettings'), share: 0.85 });
  const calls = vi.spyOn(getAnalysisPool(), 'call');
  const { doc, view } = await showAudio(app, [tones(8 * rate, 1000)]);
  /** Resolves when all tiles are loaded. */
  const settle = async () => {
    for (let known = -1; known < calls.mock.calls.length; ) {
      known = calls.mock.calls.length;
      await Promise.all(calls.mock.results.map(({ value }) => value));
      await nextFrames(6);
    }
  };
  /** The position of the brightest row in the middle column, as a fraction of the height. */
  const brightest = () => {
    view.invalidate();
    view.frame();
    const picture = view.surface.querySelector<HTMLCanvasElement>('canvas.spec-gl')!;
    const copy = new OffscreenCanvas(picture.width, picture.height).getContext('2d')!;
    copy.drawImage(picture, 0, 0);
    const { data } = copy.getImageData(picture.width / 2, 0, 1, picture.height);
    const levels = Array.from({ length: picture.height }, (_, row) => data[row * 4] + data[row * 4 + 1]);
    const highest = Math.max(...levels);
    return (levels.indexOf(highest) + levels.lastIndexOf(highest) + 1) / 2 / picture.height;
  };
  await settle();
  expect(Math.abs(brightest() - 0.448)).toBeLessThan(0.02);
  calls.mockClear();
  app.prefs.set('spectralLog', false);
  await nextFrames(2);
  expect(Math.abs(brightest() - 0.958)).toBeLessThan(0.02);
  for (const change of [{ map: 'ocean' }, { minDb: -80 }, { maxDb: -10 }]) {
    app.prefs.set('spectralSettings', { ...app.prefs.get('spectralSettings'), ...change });
    await nextFrames(2);
  }
  await app.commands.run('view.zoomInFreq');
  await settle();
  expect(calls).not.toHaveBeenCalled();

  doc.apply('Cut', { ...doc.state, channels: [doc.state.channels[0].splice(200_000, 201_000)] });
  await settle();
  expect(calls.mock.calls.length).toBeGreaterThan(0);
  expect(calls.mock.calls.length).toBeLessThan(5);
  calls.mockClear();
  app.commands.run('edit.undo');
  await settle();
  expect(calls).not.toHaveBeenCalled();
  await app.commands.run('view.specResolutionUp');
  await settle();
  expect(calls).toHaveBeenCalled();
  calls.mockRestore();
});

test('after a failed analysis, requests back off', async () => {
  const app = await createApp();
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const call = vi.spyOn(getAnalysisPool(), 'call').mockRejectedValue(new Error('Blocked'));
  await showAudio(app, [tones(rate, 1000)]);
  await nextFrames(60);
  expect(call.mock.calls.length).toBeLessThan(7);
  expect(warn.mock.calls.length).toBeLessThan(3);
  vi.restoreAllMocks();
});

test('the band splitter names files after the edges of their bands', async () => {
  const app = await createApp();
  const click = createChannel(3 * rate, (i) => (i === rate ? 0.5 : 0));
  await showAudio(app, [click]);
  const take = activeAudioDocument(app)!;
  take.rename('Take.wav');
  take.apply('Metadata', { ...take.state, meta: { bextTimeRef: '1000' } });
  take.setSelection(rate, 2 * rate);
  void app.commands.run('edit.bandSplitter');
  const presets = page.getByRole('combobox', { name: 'Presets:' });
  await userEvent.selectOptions(presets, 'Five Bands, Mastering');
  const field = page.getByRole('textbox', { name: 'Band 2 maximum (Hz)' });
  await userEvent.fill(field, '600');
  await userEvent.keyboard('{Tab}');
  await expect.element(presets).toHaveDisplayValue('Custom');
  await userEvent.selectOptions(presets, 'Five Bands, Mastering');
  await page.getByRole('button', { name: 'Split' }).click();
  await expect.poll(() => app.documents.length).toBe(6);
  expect(app.documents.slice(1).map(({ name }) => name)).toEqual([
    'Take 0 Hz-120 Hz',
    'Take 120 Hz-500 Hz',
    'Take 500 Hz-2.5 kHz',
    'Take 2.5 kHz-8 kHz',
    'Take 8 kHz-24 kHz',
  ]);
  // The time reference follows the start of the selection.
  expect(app.active).toBe(app.documents[1]);
  expect(app.active).toMatchObject({ length: rate, state: { meta: { bextTimeRef: String(1000 + rate) } } });
});
