import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import type { AudioDocument } from '../../audio/audio-document';
import type { App } from '../../core/app';
import type { PanelInstance } from '../../core/dock/panel';
import { createRackSlot, type EffectsRack, padRackSlots, type RackSlots } from '../../effects/rack/rack';
import { SessionDocument } from '../../session/document';
import { createClip } from '../../session/records';
import { createChannel, createEditorApp, openAudio } from '../../waveform/commands/test-app';
import { registerEffects } from '../registration';
import { saveRackPreset } from './rack-presets';
import { addEffectToRack, getRack, setRack } from './rack-store';

let app: App;
let panel: PanelInstance;

beforeEach(async () => {
  app = createEditorApp();
  registerEffects(app);
  panel = await app.panels.get('effects')!.create(app);
  panel.el.style.height = '700px';
  document.body.append(panel.el);
  panel.show?.();
});
afterEach(() => panel.el.remove());

function fill(file: AudioDocument, effects: (string | null)[], fields: Partial<EffectsRack> = {}): void {
  const slots = effects.map((effect) => effect && createRackSlot(effect)) as RackSlots;
  setRack(app, file, { ...getRack(file), slots: padRackSlots(slots), ...fields });
}

const effectsOf = (slots: RackSlots) => slots.map((slot) => slot?.effect ?? '');
const filled = (slots: RackSlots) => effectsOf(slots).join(' ').trim();
const slot = (number: number) => page.getByRole('button', { name: new RegExp(`^Slot ${number}:`) });

async function choose(number: number, group: string, effect: string): Promise<void> {
  await userEvent.click(page.getByRole('button', { name: `Choose effect for slot ${number}`, exact: true }));
  await userEvent.click(page.getByRole('menuitem', { name: group }));
  await userEvent.click(page.getByRole('menuitemcheckbox', { name: effect, exact: true }));
}

test('applying a rack is one undo step, gives the sound that was played, and keeps the levels', async () => {
  const file = openAudio(app, [createChannel(48_000, () => 0.5), createChannel(48_000, () => 0.5)]);
  file.setSelection(100, 200);
  const slots = padRackSlots([createRackSlot('amplify', { left: 6, right: 6 })]);
  setRack(app, file, { ...getRack(file), slots, input: -6, mix: 0.25, process: 'file' });
  expect(await app.commands.run('fx.rackApply')).toBe(true);
  for (const channel of file.state.channels) {
    const samples = channel.toArray(0, 48_000);
    expect(Math.min(...samples)).toBeCloseTo(0.312945, 5);
    expect(Math.max(...samples)).toBeCloseTo(0.312945, 5);
  }
  expect(file.history.entries.map(({ label }) => label)).toEqual(['Open', 'Effects Rack']);
  expect(getRack(file)).toMatchObject({ input: -6, mix: 0.25, slots: padRackSlots([]) });
  expect(app.commands.isEnabled('fx.rackApply')).toBe(false);
});

test('a rack with a meter alone changes the sound by its gains', async () => {
  const file = openAudio(app, [createChannel(48_000, () => 0.5)]);
  fill(file, ['loudnessMeter']);
  expect(app.commands.isEnabled('fx.rackApply')).toBe(false);
  fill(file, ['loudnessMeter'], { output: -6 });
  await app.commands.run('fx.rackApply');
  expect(file.state.channels[0].toArray(0, 1)[0]).toBeCloseTo(0.2506, 4);
});

test('applying a rack compensates its latency, and mixes its tail into the sound after the selection', async () => {
  const click = createChannel(48_000, (frame) => (frame === 20_000 ? 0.5 : 0));
  const file = openAudio(app, [click]);
  fill(file, ['denoise'], { mix: 0.5, output: -6 });
  await app.commands.run('fx.rackApply');
  const audible = [...file.state.channels[0].toArray(0, 48_000)].flatMap((sample, frame) =>
    Math.abs(sample) > 0.01 ? [frame] : [],
  );
  expect(audible).toEqual([20_000]);

  const tone = openAudio(app, [createChannel(48_000, (frame) => (frame < 10_000 ? 0.5 : 0.1))]);
  tone.setSelection(0, 10_000);
  fill(tone, ['echo']);
  await app.commands.run('fx.rackApply');
  const [before, after] = [12_000, 20_000].map(
    (frame) => tone.state.channels[0].toArray(frame, frame + 1)[0],
  );
  expect(before).toBeCloseTo(0.1, 5);
  expect(after).toBeGreaterThan(0.2);
  expect(tone.length).toBe(48_000);
});

test('an edit while the rack is being applied is kept, and so is the rack', async () => {
  const file = openAudio(app, [createChannel(1000, () => 0.5)]);
  fill(file, ['amplify']);
  const running = app.commands.run('fx.rackApply');
  await app.commands.run('fx.invert');
  expect(await running).toBe(false);
  expect(file.history.entries.map(({ label }) => label)).toEqual(['Open', 'Invert']);
  expect(filled(getRack(file).slots)).toBe('amplify');

  fill(file, ['noiseReduction']);
  const notices = vi.fn();
  app.on('notice', notices);
  expect(await app.commands.run('fx.rackApply')).toBe(false);
  expect(notices.mock.lastCall![0]).toContain('needs a noise print');
});

test('undoing an applied rack restores its effects, and redoing empties it, unless it was changed', async () => {
  const file = openAudio(app, [createChannel(1000, () => 0.5)]);
  fill(file, ['amplify', 'echo']);
  await app.commands.run('fx.rackApply');
  file.history.undo();
  expect(filled(getRack(file).slots)).toBe('amplify echo');
  file.history.redo();
  expect(filled(getRack(file).slots)).toBe('');
  await app.runEffect!('amplify', { values: { left: 6 } });
  file.history.goTo(0);
  expect(filled(getRack(file).slots)).toBe('amplify echo');
  file.history.goTo(2);
  expect(filled(getRack(file).slots)).toBe('');
  file.history.goTo(0);
  fill(file, ['amplify']);
  file.history.redo();
  expect(filled(getRack(file).slots)).toBe('amplify');
});

test('slots are filled, switched, moved and cleared', async () => {
  const file = openAudio(app, [createChannel(1000, () => 0.5)]);
  await choose(1, 'Delay and Echo', 'Echo');
  await expect.element(slot(1)).toHaveFocus();
  await choose(3, 'Modulation', 'Chorus');
  const slots = () => getRack(file).slots;
  expect(effectsOf(slots()).slice(0, 4)).toEqual(['echo', '', 'chorus', '']);

  await userEvent.keyboard('{Alt>}{ArrowUp}{ArrowUp}{ArrowUp}{/Alt}');
  expect(effectsOf(slots()).slice(0, 3)).toEqual(['chorus', 'echo', '']);
  await userEvent.click(page.getByRole('button', { name: 'Chorus: on' }));
  expect(slots()[0]?.enabled).toBe(false);
  await expect.element(page.getByRole('button', { name: 'Chorus: off' })).toBeVisible();

  // Into the lower half of the fourth row.
  const targetPosition = { x: 20, y: 20 };
  await userEvent.dragAndDrop(panel.el.querySelector('.grip')!, slot(4), { targetPosition });
  expect(effectsOf(slots()).slice(0, 4)).toEqual(['echo', '', '', 'chorus']);
  await expect.element(slot(4)).toHaveFocus();

  // The second key press has nothing to clear, and must not reach the editor.
  const pressed = vi.fn();
  panel.el.addEventListener('keydown', pressed);
  await userEvent.keyboard('{Delete}{Delete}');
  expect(filled(slots())).toBe('echo');
  expect(pressed).not.toHaveBeenCalled();
});

test('the dialog of a slot changes its effect, but not one that has replaced it', async () => {
  app.prefs.set('fxOpenOnAdd', true);
  const file = openAudio(app, [createChannel(1000, () => 0.5)]);
  await choose(2, 'Amplitude and Compression', 'Amplify');
  await expect.element(page.getByRole('dialog', { name: 'Effect - Amplify (Slot 2)' })).toBeVisible();
  const { id } = getRack(file).slots[1]!;
  const left = page.getByRole('spinbutton', { name: 'Left' });
  await userEvent.click(left);
  await userEvent.keyboard('6{Enter}');
  await userEvent.click(page.getByRole('button', { name: 'Effect power' }));
  expect(getRack(file).slots[1]).toMatchObject({ id, enabled: false, values: { left: 6, right: 6 } });

  fill(file, [null, 'amplify']);
  await userEvent.click(left);
  await userEvent.keyboard('9{Enter}');
  expect(getRack(file).slots[1]!.values.left).toBe(0);
  await userEvent.keyboard('{Escape}');

  // Choosing the same effect again keeps its values, and opens no dialog.
  setRack(app, file, { ...getRack(file), slots: padRackSlots([createRackSlot('amplify', { left: 3 })]) });
  await choose(1, 'Amplitude and Compression', 'Amplify');
  expect(getRack(file).slots[0]!.values.left).toBe(3);
  expect(document.querySelector('.dialog')).toBeNull();
});

test('presets with levels are saved, chosen and deleted, and keep the power', async () => {
  const file = openAudio(app, [createChannel(1000, () => 0.5)]);
  fill(file, ['echo', 'chorus']);
  const presets = page.getByRole('combobox', { name: 'Rack presets' });
  await expect.element(presets).toHaveDisplayValue('(Custom)');
  await userEvent.click(page.getByRole('button', { name: 'Save rack as a preset' }));
  await userEvent.keyboard('(Default){Enter}');
  await expect.element(page.getByText('Choose another name.')).toBeVisible();
  await userEvent.keyboard('{Control>}a{/Control}Wide{Enter}');
  await expect.element(presets).toHaveDisplayValue('Wide');

  await userEvent.click(page.getByRole('spinbutton', { name: 'Input' }));
  await userEvent.keyboard('-4.5{Enter}');
  await userEvent.click(page.getByRole('button', { name: 'Effects Rack power' }));
  expect(getRack(file)).toMatchObject({ input: -4.5, power: false });
  await expect.element(presets).toHaveDisplayValue('(Custom)');
  await userEvent.selectOptions(presets, '(Default)');
  expect(filled(getRack(file).slots)).toBe('');
  await userEvent.selectOptions(presets, 'Wide');
  expect(filled(getRack(file).slots)).toBe('echo chorus');
  expect(getRack(file)).toMatchObject({ input: 0, power: false });
  await userEvent.click(page.getByRole('button', { name: 'Delete rack preset' }));
  await expect.element(presets).toHaveDisplayValue('(Custom)');
});

test('a full rack accepts no further effect', () => {
  const file = openAudio(app, [createChannel(1000, () => 0.5)]);
  const added = Array.from({ length: 17 }, () => addEffectToRack(app, 'echo'));
  expect(added.filter(Boolean)).toHaveLength(16);
  expect(getRack(file).slots.every(Boolean)).toBe(true);
});

/** A session with two clips, the later one first. */
function openSession(): SessionDocument {
  const session = new SessionDocument({ tracks: 1 });
  const [{ id: trackId }] = session.state.tracks;
  const clips = [
    createClip({ trackId, sourceId: '', id: 'late', name: 'Outro', start: 9, length: 1 }),
    createClip({ trackId, sourceId: '', id: 'early', start: 5, length: 1 }),
  ];
  session.apply('Clips', { ...session.state, clips });
  session.selectedTrack = null;
  return app.addDocument(session);
}

test('in a session, the rack edits the selected track and the first selected clip', async () => {
  app.registerDocumentKind('session', {});
  const session = openSession();
  await expect.element(page.getByText('Select a track to edit its effects.')).toBeVisible();
  expect(app.commands.isEnabled('fx.editClipEffects')).toBe(false);
  session.selectClips(['late', 'early']);
  session.selectTrack(session.state.master.id);
  await expect.element(page.getByText('Track: Mix')).toBeVisible();

  await choose(3, 'Delay and Echo', 'Echo');
  await userEvent.click(page.getByRole('spinbutton', { name: 'Output' }));
  await userEvent.keyboard('-3{Enter}');
  await userEvent.click(page.getByRole('button', { name: 'Track effects power' }));
  const { master } = session.state;
  expect(effectsOf(master.fx!).slice(0, 4)).toEqual(['', '', 'echo', '']);
  expect(master).toMatchObject({ fxOut: -3, fxPower: false });
  const steps = session.history.entries.slice(2).map(({ label }) => label);
  expect(steps).toEqual(['Track Effects', 'Track Effects', 'Track Effects Off']);

  const slots = padRackSlots([createRackSlot('noiseReduction'), createRackSlot('chorus')]);
  const rack = { ...getRack(openAudio(app, [createChannel(9, () => 0)])), input: -6, slots };
  saveRackPreset(app.prefs, 'Quiet', rack);
  app.activate(session);
  const notices = vi.fn();
  app.on('notice', notices);
  await userEvent.selectOptions(page.getByRole('combobox', { name: 'Rack presets' }), 'Quiet');
  expect(session.state.master).toMatchObject({ fxIn: -6, fxOut: 0 });
  expect(filled(session.state.master.fx)).toBe('chorus');
  expect(notices.mock.lastCall?.[0]).toContain('was left out: it needs a noise print');
  session.history.undo();
  expect(session.state.master).toEqual(master);

  await app.commands.run('fx.editClipEffects');
  await expect.element(page.getByText('Clip: Clip')).toBeVisible();
  expect(panel.el.querySelector<HTMLElement>('.rack-levels')!.hidden).toBe(true);
  // Clips have no empty slots, so the effect moves to the first one.
  await choose(7, 'Delay and Echo', 'Echo');
  await expect.element(slot(1)).toHaveFocus();
  expect(session.state.clips.map(({ fx }) => fx.length)).toEqual([0, 1]);

  // In the dialog of an effect, each use of a control is an undo step, and Preview plays the session.
  await userEvent.click(slot(1));
  session.setSelection(9000, 48_000);
  await userEvent.click(page.getByRole('button', { name: 'Preview', exact: true }));
  await expect.element(page.getByRole('button', { name: 'Stop preview' })).toBeVisible();
  expect(app.engine.loop).toMatchObject({ start: 9000, end: 48_000 });
  await userEvent.click(page.getByRole('button', { name: 'Loop preview' }));
  expect(app.engine.loop).toBeNull();
  const before = session.history.index;
  for (const slider of page.getByRole('dialog').getByRole('slider').elements().slice(0, 2)) {
    (slider as HTMLElement).focus();
    await userEvent.keyboard('{ArrowRight}');
  }
  await userEvent.click(page.getByRole('button', { name: 'Effect power' }));
  expect(session.history.index).toBe(before + 3);
  await userEvent.keyboard('{Escape}');
  expect(app.engine.playing).toBe(false);
});

test('the meters of a copied track show only the copy', async () => {
  app.registerDocumentKind('session', {});
  const session = new SessionDocument({ tracks: 1 });
  const [track] = session.state.tracks;
  const compressor = createRackSlot('tubeCompressor');
  const tracks = [track, { ...track, id: 'copy' }].map((each) => ({
    ...each,
    fx: padRackSlots([compressor]),
  }));
  session.apply('Duplicate', { ...session.state, tracks });
  app.addDocument(session).selectTrack('copy');
  await userEvent.click(slot(1));
  const input = page.getByRole('meter', { name: 'Input' });
  await expect.element(input).toBeVisible();
  const levels = new Map([
    [`trk:copy:${compressor.id}`, new Float32Array([-46, 0, -46])],
    [`trk:${track.id}:${compressor.id}`, new Float32Array([-6, 0, -6])],
  ]);
  app.engine.emit('fx-readout', levels, 0);
  await expect.element(input).toHaveAttribute('aria-valuenow', '-46');
  await userEvent.keyboard('{Escape}');
});

test('applying, undoing and redoing a rack during playback is inaudible', async () => {
  // Long enough for a slow machine.
  const file = openAudio(app, [createChannel(60 * 48_000, () => 0.03)]);
  const slots = padRackSlots([createRackSlot('amplify', { left: 20, right: 20 })]);
  setRack(app, file, { ...getRack(file), slots });
  await app.play();
  await expect.poll(() => app.engine.meters.master[0]).toBeCloseTo(0.3, 3);
  const levels: number[] = [];
  app.engine.on('meters', ({ master }) => levels.push(master[0]));
  const waitForReports = (reports: number) =>
    expect.poll(() => levels.length).toBeGreaterThan(levels.length + reports);
  await app.commands.run('fx.rackApply');
  await waitForReports(5);
  file.history.undo();
  await waitForReports(5);
  file.history.redo();
  await waitForReports(5);
  app.stop();
  expect([Math.min(...levels), Math.max(...levels)]).toEqual([
    expect.closeTo(0.3, 3),
    expect.closeTo(0.3, 3),
  ]);
});
