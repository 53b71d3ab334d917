import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { AudioDocument } from '../audio/audio-document';
import type { App } from '../core/app';
import { createChannel, createEditorApp, openAudio } from '../waveform/commands/test-app';
import { registerRecording } from './registration';

const rate = 48_000;
let app: App;
let file: AudioDocument;
let play: ReturnType<typeof vi.spyOn>;

beforeEach(() => {
  app = createEditorApp();
  registerRecording(app);
  file = openAudio(app, [createChannel(4 * rate, ramp)]);
  play = vi.spyOn(app.engine, 'play');
});

afterEach(async () => {
  await app.recorder!.stop();
  app.engine.stop();
});

/**
 * Starts a recording and waits for its pre-roll. The output of a busy machine without a sound card can fail before that,
 * which cancels the recording. Then it starts again.
 */
async function roll(command: 'transport.record' | 'transport.punchRoll'): Promise<{ end: Promise<unknown> }> {
  const isRolling = () => app.recorder!.phase === 'preroll' && app.engine.playing;
  let isCancelled = false;
  const end = Promise.resolve(app.commands.run(command)).finally(() => {
    isCancelled = true;
  });
  await expect.poll(() => isCancelled || isRolling()).toBe(true);
  return isRolling() ? { end } : roll(command);
}
const isIdle = () => expect.poll(() => app.recorder!.active).toBe(false);
const ramp = (frame: number) => Math.fround(frame / (4 * rate));
const sampleAt = (frame: number) => file.state.channels[0].toArray(frame, frame + 1)[0];

test('opens the input, plays up to the selection and records over it', async () => {
  app.prefs.set('prerollSeconds', 1);
  app.prefs.set('prerollCountdown', true);
  file.setSelection(rate / 2, rate);
  const recording = await roll('transport.record');
  expect(app.engine.input?.stream.active).toBe(true);
  await expect.poll(() => document.querySelector('[role=status]')?.textContent).toBe('Recording in 1');
  expect(play).toHaveBeenCalledWith({ from: 0, to: rate / 2, loop: null, skip: null });
  expect(app.recording).toBe(false);
  await recording.end;
  expect([app.recording, document.querySelector('[role=status]')]).toEqual([true, null]);
  await isIdle();
  const around = [rate / 2 - 1, rate];
  expect(around.map(sampleAt)).toEqual(around.map(ramp));
  expect(sampleAt(0.75 * rate)).not.toBe(ramp(0.75 * rate));
});

test('reaches the punch point if Loop Playback is switched on during the pre-roll', async () => {
  file.setSelection(rate, 2 * rate);
  const rolling = await roll('transport.punchRoll');
  await app.commands.run('transport.loop');
  await rolling.end;
  expect(app.recording).toBe(true);
});

test('plays at least two seconds before a punch-in, which has no end without a selection', async () => {
  file.setCursor(3 * rate);
  const rolling = await roll('transport.punchRoll');
  expect(play).toHaveBeenCalledWith({ from: rate, to: 3 * rate, loop: null, skip: null });
  app.engine.seek(2.95 * rate);
  await rolling.end;
  await expect.poll(() => file.length).toBeGreaterThan(4 * rate);
  expect(app.recording).toBe(true);
});

test.each([
  ['Record', () => app.commands.run('transport.record')],
  ['Punch and Roll', () => app.commands.run('transport.punchRoll')],
  ['Stop', () => app.commands.run('transport.stop')],
  ['a stop of playback', () => app.stop()],
  ['closing the file', () => app.closeDocument(file)],
])('records nothing after %s during the pre-roll', async (_, cancel) => {
  file.setCursor(3 * rate);
  const rolling = await roll('transport.punchRoll');
  await cancel();
  await rolling.end;
  expect([app.recorder!.active, app.engine.playing, app.engine.input]).toEqual([false, false, null]);
  expect(app.statusMessage).toBe('Pre-roll cancelled');
  expect([file.dirty, file.cursor]).toEqual([false, 3 * rate]);
});
