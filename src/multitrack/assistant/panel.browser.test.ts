import { expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { measureLoudness } from '../../engine/analysis/measure-loudness';
import { clearAssistantTypes } from '../../session/assistant/clips';
import { splitClipsAt } from '../../session/edits/trim';
import type { ClipSeed } from '../../session/records';
import { renderSession } from '../../session-work/renders/mixdown';
import { createChannel, openAudio } from '../../waveform/commands/test-app';
import { createEditorOnPage } from '../../waveform/view/test-view';
import { replaceSourceAudio, showPanel, showSession } from '../test-session';
import { createAssistantPanel } from './panel';
import { fileAssistantSettings } from './target';

const rate = 48000;
const tone = (level: number, seconds: number) =>
  createChannel(seconds * rate, (i) => level * Math.sin((2 * Math.PI * 1000 * i) / rate));

async function showClips(...clips: Partial<ClipSeed>[]) {
  const { app, session } = await showSession(...clips);
  replaceSourceAudio(session, session.state.clips[0].sourceId, [tone(0.1, 4)]);
  showPanel(createAssistantPanel(app));
  session.selectClips(session.state.clips.map(({ id }) => id));
  return { app, session, clip: () => session.state.clips[0] };
}

const press = (name: string) => userEvent.click(page.getByRole('button', { name, exact: true }));
const tick = (name: string) => userEvent.click(page.getByRole('checkbox', { name, exact: true }));

/** Drags a focused slider through some values. */
function slide(label: string, ...values: number[]): HTMLInputElement {
  const slider = document.querySelector<HTMLInputElement>(`.assistant-panel [aria-label='${label}']`)!;
  slider.focus();
  slider.dispatchEvent(new Event('pointerdown'));
  for (const value of values) {
    slider.valueAsNumber = value;
    slider.dispatchEvent(new Event('input'));
  }
  return slider;
}

test('records a drag of a slider as one undo step for all clips, and keeps its focus', async () => {
  const { session } = await showClips({ id: 'a' }, { id: 'b', start: rate });
  await press('SFX');
  await tick('Pan');
  const { index } = session.history;
  const slider = slide('Pan', -10, -40, -60);
  await expect.element(page.getByText('L 60')).toBeVisible();
  expect(document.activeElement).toBe(slider);
  expect(session.history.index).toBe(index + 1);
  slide('Pan', 20);
  expect(session.history.index).toBe(index + 2);
  session.history.undo();
  for (const { fx } of session.state.clips) expect(fx[0].values).toMatchObject({ centerPan: -60 });
});

test('matches the loudness of a mono clip in the mixdown', async () => {
  const { app, session } = await showClips({ length: 4 * rate });
  await press('Dialogue');
  await press('Auto-Match');
  await expect.element(page.getByText('Measured -20.0 LUFS, gain -3.0 dB')).toBeVisible();
  const channels = await renderSession(app, session);
  expect((await measureLoudness({ sampleRate: rate, channels })).integrated).toBeCloseTo(-23, 1);
});

test('leaves clips of room noise as they are when it matches loudness', async () => {
  const { session } = await showClips(
    { length: 4 * rate },
    { start: 4 * rate, offset: 4 * rate, length: 4 * rate },
  );
  const speechThenNoise = createChannel(8 * rate, (i) => (i < 4 * rate ? 0.1 : 0.0005) * Math.sin(i / 8));
  replaceSourceAudio(session, session.state.clips[0].sourceId, [speechThenNoise]);
  await press('Dialogue');
  await press('Auto-Match');
  await expect.element(page.getByText('1 clip was too quiet or short to measure.')).toBeVisible();
  expect(session.state.clips.map(({ fx }) => fx.length)).toEqual([1, 0]);
  // A clip with a gain from before, such as that of its whole track, keeps it.
  const [speech, noise] = session.state.clips;
  const { soundAssistant, fx } = speech;
  session.apply('Paste', { ...session.state, clips: [speech, { ...noise, soundAssistant, fx }] });
  await press('Auto-Match');
  await expect.poll(() => session.history.entries.at(-1)!.label).toBe('Auto-Match Loudness');
  expect(session.state.clips[1].fx).toEqual(fx);
});

test('changes the duration of a clip from its original, and restores the range of a piece', async () => {
  const { session, clip } = await showClips({ length: 4 * rate });
  const [{ sourceId }] = session.state.clips;
  await press('Music');
  await tick('Duration');
  for (const [typed, seconds] of [
    ['3', 3],
    ['0:02', 2],
  ] as const) {
    await userEvent.fill(page.getByLabelText('Target duration in seconds'), typed);
    await press('Apply Duration');
    await expect.poll(() => clip().length).toBe(seconds * rate);
  }
  expect(clip().soundAssistant!.duration!.orig).toMatchObject({ sourceId, length: 4 * rate, ratio: 0.5 });
  const split = splitClipsAt(session.state, null, rate / 2);
  const [, piece] = clearAssistantTypes(
    split,
    split.clips.map(({ id }) => id),
  ).clips;
  expect(piece).toMatchObject({ sourceId, offset: rate, length: 3 * rate });
});

test('keeps edits that were made while the loudness was measured', async () => {
  const { session, clip } = await showClips({ length: 4 * rate });
  await press('Dialogue');
  (page.getByRole('button', { name: 'Auto-Match' }).element() as HTMLElement).click();
  session.changeClips('Rename Clip', [clip().id], { name: 'Kept' });
  await expect.element(page.getByText(/has changed meanwhile/)).toBeVisible();
  expect(clip()).toMatchObject({ name: 'Kept', soundAssistant: { loudness: { measured: null } } });
});

test('previews a file, and ends the preview when the settings are applied', async () => {
  const app = await createEditorOnPage();
  const doc = openAudio(app, [tone(0.1, 4), tone(0.1, 4), tone(0, 4), tone(0, 4), tone(0, 4), tone(0.05, 4)]);
  const { channels } = doc.state;
  showPanel(createAssistantPanel(app));
  await press('Dialogue');
  await expect.element(page.getByRole('button', { name: 'Apply' })).toBeDisabled();
  await press('Preview');
  slide('Level', -6);
  expect(app.previewFx).toMatchObject([{ params: [-6, -6, 1] }]);
  await tick('Loudness');
  slide('Level', 0);
  await press('Apply');
  await expect.poll(() => doc.history.undoLabel).toBe('Sound Assistant: Dialogue');
  expect(app.previewFx).toBe(null);
  expect((await measureLoudness(doc.state)).integrated).toBeCloseTo(-23, 1);
  const ratios = [0, 5].map(
    (c) => doc.state.channels[c].toArray(100, 101)[0] / channels[c].toArray(100, 101)[0],
  );
  expect(ratios[0]).toBeCloseTo(ratios[1], 5);
  await expect.element(page.getByRole('checkbox', { name: 'Loudness' })).not.toBeChecked();
});

test('measures a file for the preview again only if its settings have changed', async () => {
  const app = await createEditorOnPage();
  const doc = openAudio(app, [tone(0.1, 4)]);
  showPanel(createAssistantPanel(app));
  await press('Dialogue');
  await tick('Loudness');
  const preview = async () => {
    await press('Preview');
    await expect.poll(() => app.previewFx).not.toBe(null);
    await press('Preview');
    await expect.poll(() => app.previewFx).toBe(null);
    return fileAssistantSettings(doc)!.loudness;
  };
  const first = await preview();
  expect(await preview()).toBe(first);
  await userEvent.selectOptions(page.getByRole('combobox', { name: 'Preset' }), 'Podcast Host');
  expect((await preview()).measured).not.toBe(first.measured);
});

test('limits the peaks of speech at its loudness target, and offers no pan for a mono file', async () => {
  const app = await createEditorOnPage();
  // Short words far louder than the rest.
  const words = createChannel(8 * rate, (i) => (i % rate < 2400 ? 0.9 : 0.05) * Math.sin(i / 7));
  const doc = openAudio(app, [words]);
  showPanel(createAssistantPanel(app));
  await press('SFX');
  await expect.element(page.getByText('Pan places sound between left and right, so it needs')).toBeVisible();
  await userEvent.selectOptions(page.getByRole('combobox', { name: 'Preset' }), 'Effect From the Left');
  await expect.element(page.getByRole('button', { name: 'Apply' })).toBeDisabled();
  await tick('Loudness');
  await userEvent.selectOptions(
    page.getByRole('combobox', { name: 'Loudness target' }),
    'Podcast (-16 LUFS)',
  );
  await press('Preview');
  await expect.poll(() => app.previewFx?.length).toBe(1);
  await press('Apply');
  await expect.poll(() => doc.history.undoLabel).toBe('Sound Assistant: SFX');
  const { integrated, truePeakDb } = await measureLoudness(doc.state);
  expect(integrated).toBeCloseTo(-16, 0);
  expect(truePeakDb).toBeLessThan(-0.9);
});

test('reports missing triggers for ducking, and keeps the clip', async () => {
  const { session } = await showClips({ id: 'a' }, { id: 'b', start: rate });
  session.selectClips(['a']);
  await press('Music');
  await tick('Ducking');
  const { state } = session;
  await press('Generate Keyframes');
  await expect.element(page.getByText(/No other clip is Dialogue yet/)).toBeVisible();
  expect(session.state).toBe(state);
});
