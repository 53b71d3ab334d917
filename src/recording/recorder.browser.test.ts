import { afterEach, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import type { AudioDocument } from '../audio/audio-document';
import type { App } from '../core/app';
import { createMarker } from '../core/documents/markers';
import { closeStream, requestInput } from '../engine/input';
import { createChannel, createEditorApp, openAudio } from '../waveform/commands/test-app';
import { registerRecording } from './registration';
import { TakeBuffer } from './take-buffer';

let app: App;
/** The left channel as the engine emitted it. */
let captured: number[];
let notices: string[];
/** The sample rate of the fake microphone. */
let inputRate: number;

beforeAll(async () => {
  const stream = await requestInput();
  inputRate = stream.getAudioTracks()[0].getSettings().sampleRate!;
  closeStream(stream);
});

beforeEach(() => {
  app = createEditorApp();
  registerRecording(app);
  captured = [];
  notices = [];
  app.engine.on('record-data', ([left]) => captured.push(...left));
  app.on('notice', (message) => notices.push(message));
});

afterEach(async () => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
  await app.recorder!.stop();
  app.engine.stop();
  app.engine.closeInput();
});

const record = () => app.commands.run('transport.record');
const stop = () => app.commands.run('transport.stop');

/** Half a second of a ramp, in stereo. */
function openRamp(options = {}): AudioDocument {
  const channel = createChannel(24_000, (i) => i / 24_000);
  return openAudio(app, [channel, channel], { sampleRate: inputRate, ...options });
}

/** Resolves when this number of frames has been recorded. */
const recorded = (frames: number) =>
  expect.poll(() => app.recorder!.take?.length ?? 0).toBeGreaterThanOrEqual(frames);
const idle = () => expect.poll(() => app.recorder!.active).toBe(false);

const samples = (file: AudioDocument, start = 0, end?: number) => [
  ...file.state.channels[0].toArray(start, end),
];
const steps = (file: AudioDocument) => file.history.entries.map(({ label }) => label);

describe('a recording', () => {
  test('lets an item be selected by its in and out points while it runs', async () => {
    const file = openRamp();
    file.setCursor(file.length);
    await record();
    const run = async (id: string) => {
      const before = file.cursor;
      await expect.poll(() => file.cursor).toBeGreaterThan(before);
      const { cursor } = file;
      await app.commands.run(id);
      return cursor;
    };
    for (let item = 0; item < 2; item++) {
      const start = await run('edit.setInPoint');
      const end = await run('edit.setOutPoint');
      expect(file.selection).toMatchObject({ start, end });
    }
  });

  test('is inserted at the cursor, complete and as one undo step', async () => {
    const file = openRamp();
    const before = samples(file);
    file.setCursor(100);
    await record();
    expect([app.recording, app.engine.input?.stream.active]).toEqual([true, true]);
    await recorded(10_000);
    await stop();
    expect(samples(file)).toEqual([...before.slice(0, 100), ...captured, ...before.slice(100)]);
    expect([steps(file), file.cursor]).toEqual([['Open', 'Record'], 100 + captured.length]);
    expect([app.recording, app.engine.input]).toEqual([false, null]);
    expect(app.statusMessage).toMatch(/^Recorded \d+\.\d seconds$/);
  });

  test('loses no input while the output is suspended', async () => {
    const file = openRamp();
    await record();
    const { context } = app.engine.input!.src as AudioNode & { context: AudioContext };
    await context.suspend();
    await recorded(20_000);
    await stop();
    expect(samples(file, 0, captured.length)).toEqual(captured);
  });

  test('overwrites the selection and stops at its end', async () => {
    const file = openRamp();
    const before = samples(file);
    file.setSelection(5000, 15_001);
    await record();
    await idle();
    expect(samples(file, 0, 5000)).toEqual(before.slice(0, 5000));
    // The first and last 5 ms are crossfades.
    expect(samples(file, 5240, 14_761)).toEqual(captured.slice(240, 9761));
    expect(samples(file, 15_001)).toEqual(before.slice(15_001));
    expect(steps(file)).toEqual(['Open', 'Record']);
  });

  test('continues at the end of the file if the cursor is there, despite an earlier selection', async () => {
    const file = openRamp();
    const before = samples(file);
    file.setSelection(5000, 6000);
    file.setCursor(file.length);
    await record();
    await recorded(10_000);
    await stop();
    expect(samples(file)).toEqual([...before, ...captured]);
  });

  test('overwrites only enabled channels, from the cursor to beyond the end of the file', async () => {
    const file = openRamp();
    const before = samples(file);
    file.setSelection(20_000, 20_000, { channels: [false, true] });
    file.setCursor(20_000);
    await record();
    await recorded(10_000);
    await stop();
    const end = 20_000 + captured.length;
    expect(samples(file)).toEqual([...before, ...Array(end - before.length).fill(0)]);
    const other = [...file.state.channels[1].toArray()];
    expect(other.slice(0, 20_000)).toEqual(before.slice(0, 20_000));
    // Both channels of the fake microphone are the same.
    expect(other.slice(20_240)).toEqual(captured.slice(240));
  });

  test('is resampled to the rate of its file', async () => {
    const file = openRamp({ sampleRate: 32_000 });
    openRamp();
    await app.recorder!.start({ document: file, replace: { start: 0, end: 16_000 } });
    await idle();
    expect([file.length, app.engine.rate]).toEqual([24_000, inputRate]);
    expect(captured.length / 16_000).toBeGreaterThan(1.3);
    expect(samples(file, 16_000, 16_001)).toEqual([Math.fround(16_000 / 24_000)]);
  });

  test('never plays its own file, and stops with the play key while that is active', async () => {
    openRamp();
    await record();
    openRamp();
    await app.commands.run('transport.toggle');
    expect([app.recording, app.engine.playing]).toEqual([true, true]);
    app.activate(app.documents[0]);
    await app.play();
    expect([app.recording, app.engine.playing]).toEqual([true, false]);
    await app.commands.run('transport.toggle');
    expect([app.recording, app.engine.playing]).toEqual([false, false]);
  });

  test('continues if playback is requested while the view shows an earlier part', async () => {
    const file = openRamp();
    file.setCursor(file.length);
    await record();
    await recorded(10_000);
    await expect.poll(() => file.cursor).toBeGreaterThan(24_000);
    file.setView(0, 12_000);
    await app.commands.run('transport.toggle');
    expect([app.recording, notices.length]).toEqual([true, 1]);
    file.setView(0, Number.POSITIVE_INFINITY);
    await app.commands.run('transport.toggle');
    expect(app.recording).toBe(false);
  });

  test('asks before its file is closed', async () => {
    const file = openRamp();
    await record();
    const closing = app.closeDocument(file);
    const question = page.getByRole('dialog', { name: 'Stop Recording?' });
    await question.getByRole('button', { name: 'Cancel' }).click();
    expect([await closing, app.recording]).toEqual([false, true]);
    await recorded(app.recorder!.take!.length + 1);
    const closed = app.closeDocument(file);
    await question.getByRole('button', { name: 'Stop and Close' }).click();
    await page.getByRole('button', { name: 'Cancel' }).click();
    expect([await closed, app.recording]).toEqual([false, false]);
    expect(samples(file, 0, captured.length)).toEqual(captured);
  });

  test('continues when a marker is added, and ends with an undo', async () => {
    const file = openRamp();
    await record();
    await expect.poll(() => steps(file).length).toBe(2);
    file.apply('Add Marker', { ...file.state, markers: [createMarker({ start: file.cursor })] });
    await expect.poll(() => steps(file).length).toBe(4);
    file.history.undo();
    await idle();
    expect(samples(file, 0, captured.length)).toEqual(captured);
    expect(notices).toEqual([expect.stringContaining('What was recorded is kept.')]);
  });
});

test('a recording holds a wake lock until it ends', async () => {
  const ask = vi.spyOn(navigator.wakeLock, 'request');
  openRamp();
  await record();
  const lock = await ask.mock.results[0].value;
  expect(lock.released).toBe(false);
  await stop();
  await expect.poll(() => lock.released).toBe(true);
});

test('a microphone that is switched off during a recording is reported', async () => {
  openRamp();
  await record();
  await expect.poll(() => app.recorder!.take!.peak).toBeGreaterThan(0);
  app.engine.input!.stream.getAudioTracks()[0].enabled = false;
  await expect.poll(() => notices).toEqual([expect.stringMatching(/^No audio is coming in/)]);
});

test('input that arrives late because the page was blocked is neither lost nor reported as missing', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'], shouldAdvanceTime: true });
  openRamp();
  await record();
  await recorded(8000);
  vi.setTimerTickMode('manual');
  app.engine.emit('record-data', [Float32Array.of(0.5), Float32Array.of(0.5)]);
  vi.advanceTimersByTime(3050);
  const receiveEnd = vi.fn();
  app.engine.once('record-end', receiveEnd);
  const stopped = app.recorder!.stop();
  await null;
  vi.advanceTimersByTime(1050);
  await stopped;
  expect(receiveEnd).toHaveBeenCalled();
  expect(notices).toEqual([]);
});

describe('the input', () => {
  function delayPermission() {
    const { mediaDevices } = navigator;
    const ask = mediaDevices.getUserMedia.bind(mediaDevices);
    const streams: MediaStream[] = [];
    vi.spyOn(mediaDevices, 'getUserMedia').mockImplementation(async (constraints) => {
      await new Promise((resolve) => setTimeout(resolve, 300));
      streams.push(await ask(constraints));
      return streams.at(-1)!;
    });
    return streams;
  }

  test('is requested once by a double click, and closed by a stop before it opens', async () => {
    openRamp();
    const streams = delayPermission();
    const starts = [record(), record()];
    expect(app.commands.isEnabled('transport.stop')).toBe(true);
    await stop();
    expect(app.recorder!.active).toBe(false);
    await Promise.all(starts);
    expect(streams.map(({ active }) => active)).toEqual([false]);
    await record();
    await recorded(20_000);
    expect(app.recording).toBe(true);
  });

  test.each([
    ['NotAllowedError', /^Microphone access was blocked/],
    ['NotFoundError', /^No microphone or audio input was found/],
    ['NotReadableError', /^The audio input is in use/],
  ])('that cannot be opened is explained: %s', async (name, message) => {
    vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockRejectedValue(new DOMException('', name));
    const file = openRamp();
    await record();
    expect(notices).toEqual([expect.stringMatching(message)]);
    expect([app.recording, app.recorder!.active, steps(file)]).toEqual([false, false, ['Open']]);
  });

  test('is the default one when the chosen device is missing', async () => {
    app.prefs.set('inputDevice', 'unplugged');
    openRamp();
    await record();
    expect(app.recording).toBe(true);
    expect(notices).toEqual(['The selected input device was not found. Using the default input.']);
  });
});

describe('what was recorded is kept, with a notice', () => {
  async function startRecording() {
    const file = openRamp();
    await record();
    await recorded(8000);
    return file;
  }

  function expectKept(file: AudioDocument, notice: RegExp) {
    expect(samples(file, 0, captured.length)).toEqual(captured);
    expect(notices).toEqual([expect.stringMatching(notice)]);
    expect(app.engine.input).toBe(null);
  }

  test('when the device is unplugged', async () => {
    const file = await startRecording();
    app.engine.input!.stream.getAudioTracks()[0].dispatchEvent(new Event('ended'));
    await idle();
    expectKept(file, /the audio input is gone/);
  });

  test('when the file is closed', async () => {
    const file = await startRecording();
    await app.closeDocument(file, { force: true });
    expectKept(file, /"take.wav" is being closed/);
  });

  test('when the input stalls', async () => {
    vi.stubGlobal('MediaStreamTrackProcessor', undefined);
    const file = await startRecording();
    const { context } = app.engine.input!.src as AudioNode & { context: AudioContext };
    await context.suspend();
    await expect.poll(() => notices.length).toBeGreaterThan(0);
    await recorded(app.recorder!.take!.length + 1);
    await stop();
    expectKept(file, /^No audio is coming in/);
  });

  test('when there is no memory left', async () => {
    const file = await startRecording();
    vi.spyOn(console, 'error').mockReturnValue();
    const append = vi.spyOn(TakeBuffer.prototype, 'append').mockImplementationOnce(() => {
      throw new RangeError('Array buffer allocation failed');
    });
    await expect.poll(() => append.mock.calls.length).toBeGreaterThan(0);
    await idle();
    captured.length = file.length - 24_000;
    expect(captured.length).toBeGreaterThanOrEqual(8000);
    expectKept(file, /no memory left/);
  });

  test('when the sample rate of its file changes', async () => {
    const file = await startRecording();
    file.apply('Interpret', { ...file.state, sampleRate: 32_000 });
    await idle();
    expect(samples(app.active as AudioDocument)).toEqual(captured);
    expect([app.active!.dirty, app.active!.sampleRate]).toEqual([true, inputRate]);
    expect(notices).toHaveLength(2);
  });

  test('when playback of a file with another sample rate is refused', async () => {
    const file = await startRecording();
    openRamp({ sampleRate: 32_000 });
    await app.play();
    await recorded(30_000);
    await stop();
    expectKept(file, /^Recording goes on/);
  });

  test('when a session is active, whose Record command first stops the recording', async () => {
    const file = await startRecording();
    const recordSession = vi.fn();
    app.registerDocumentKind('session', { commands: { 'transport.record': { run: recordSession } } });
    app.active = Object.assign(openRamp(), { kind: 'session' });
    await record();
    expect([app.recording, recordSession.mock.calls]).toEqual([false, []]);
    expect(samples(file, 0, captured.length)).toEqual(captured);
    await record();
    expect(recordSession).toHaveBeenCalledOnce();
  });
});
