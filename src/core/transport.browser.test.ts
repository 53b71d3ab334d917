import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { AudioDocument } from '../audio/audio-document';
import { deleteRange } from '../audio/edits';
import { AudioEngine } from '../engine/engine';
import { sessionLoopEnd } from '../multitrack/session-kind';
import { SessionDocument } from '../session/document';
import { buildFileGraph } from '../waveform/file-graph';
import { App } from './app';
import { createMarker } from './documents/markers';
import { Prefs } from './prefs';

const rate = 48000;
let app: App;
let file: AudioDocument;

beforeEach(() => {
  app = new App(new AudioEngine(), new Prefs(null));
  app.registerDocumentKind('audio', { graph: buildFileGraph });
  file = app.addDocument(AudioDocument.blank({ seconds: 10, sampleRate: rate }));
});
afterEach(() => app.engine.stop());

const second = { start: rate, end: 2 * rate };

describe('what plays', () => {
  test.each([
    ['ends with the last clip', true, 240_000, 240_000],
    ['ends with the bar of the last clip', false, 240_000, 288_000],
    ['ends at a bar line on which the last clip ends', false, 192_000, 192_000],
  ])('a loop over a session %s', (_, loopToLastClip, length, end) => {
    app.prefs.set('loopToLastClip', loopToLastClip);
    const state = { tempo: 120, beatsPerBar: 4 };
    const session = { kind: 'session', length, sampleRate: rate, state, selection: { start: 0, end: 0 } };
    expect(sessionLoopEnd(app, session as unknown as SessionDocument)).toBe(end);
  });

  test.each([false, true])(
    'the empty minute of a new session, for the metronome (loop: %s)',
    async (loop) => {
      const play = vi.spyOn(app.engine, 'play').mockResolvedValue();
      app.addDocument(new SessionDocument()).setCursor(rate);
      await app.play({ loop });
      const to = 60 * rate;
      const expected = { from: rate, to, loop: loop ? { start: 0, end: to } : null };
      expect(play).toHaveBeenCalledWith(expect.objectContaining(expected));
    },
  );

  test('a video to its end, even without audio', async () => {
    const play = vi.spyOn(app.engine, 'play').mockResolvedValue();
    const session = app.addDocument(new SessionDocument());
    const video = {
      id: 'v',
      sourceId: 'film',
      name: 'Film',
      start: 0,
      offset: 0,
      length: 20 * rate,
      locked: false,
    };
    const markers = [createMarker({ start: 5 * rate })];
    session.apply('Insert', { ...session.state, markers, video });
    session.setCursor(10 * rate);
    await app.play();
    expect(play).toHaveBeenCalledWith(expect.objectContaining({ from: 10 * rate, to: 20 * rate }));
  });

  test('moves a loop with the selection, but only during loop playback', async () => {
    app.prefs.set('loop', true);
    await app.play({ loop: false, to: rate });
    file.setSelection(10, 20);
    expect(app.engine.loop).toBe(null);
    await app.play();
    file.setSelection(second.start, second.end);
    file.setSelection(0, 0);
    expect(app.engine.loop).toEqual(second);
  });
});

describe('the end of playback after an edit', () => {
  const endOf = () => vi.spyOn(app.engine, 'setEnd');
  const cut = (from: number, to: number) => file.apply('Cut', deleteRange(file.state, from, to));

  test('moves with the end of the file or of the selection', async () => {
    const setEnd = endOf();
    await app.play();
    cut(5 * rate, 8 * rate);
    await vi.waitFor(() => expect(setEnd).toHaveBeenLastCalledWith(7 * rate));
    file.history.undo();
    await vi.waitFor(() => expect(setEnd).toHaveBeenLastCalledWith(10 * rate));
    app.stop();
    file.setSelection(0, 2 * rate);
    file.setCursor(0);
    await app.play();
    file.setSelection(0, 4 * rate);
    expect(setEnd).toHaveBeenLastCalledWith(4 * rate);
  });

  test('loops over the rest when the loop is deleted, and stops when nothing is left', async () => {
    app.prefs.set('loop', true);
    file.setSelection(8 * rate, 10 * rate);
    await app.play();
    file.apply('Delete', deleteRange(file.state, 8 * rate, 10 * rate), {
      selection: { start: 8 * rate, end: 8 * rate },
    });
    await vi.waitFor(() => expect(app.engine.loop).toEqual({ start: 0, end: 8 * rate }));
    cut(0, 8 * rate);
    await vi.waitFor(() => expect(app.engine.playing).toBe(false));
  });

  test('skips nothing after the skipped selection is deleted', async () => {
    app.prefs.set('skipSelection', true);
    file.setSelection(5 * rate, 6 * rate);
    await app.play();
    const setSkip = vi.spyOn(app.engine, 'setSkip');
    file.apply('Delete', deleteRange(file.state, 5 * rate, 6 * rate), {
      selection: { start: 5 * rate, end: 5 * rate },
    });
    await vi.waitFor(() => expect(setSkip).toHaveBeenCalledWith(null));
  });

  test('stays at the frame that was requested', async () => {
    const setEnd = endOf();
    await app.play({ to: 3 * rate });
    cut(5 * rate, 8 * rate);
    await Promise.resolve();
    expect(setEnd).not.toHaveBeenCalled();
  });
});

test('sends the engine one graph per audible change, and none for others', async () => {
  const graphs = vi.spyOn(app.engine, 'setGraph');
  const count = async (change: () => unknown) => {
    graphs.mockClear();
    change();
    await Promise.resolve();
    return graphs.mock.calls.length;
  };
  const { state } = file;
  const marked = { ...state, markers: [createMarker({ start: 5 })] };
  expect(await count(() => file.apply('Add Marker', marked))).toBe(0);
  expect(await count(() => file.apply('Delete', deleteRange(file.state, 0, rate)))).toBe(1);
  expect(await count(() => file.history.undo())).toBe(1);
  expect(await count(() => file.history.undo())).toBe(0);
});

test('playback right after an edit plays the new audio', async () => {
  const graphs = vi.spyOn(app.engine, 'setGraph');
  const play = vi.spyOn(app.engine, 'play').mockResolvedValue();
  file.apply('Delete', deleteRange(file.state, 0, rate));
  void app.play();
  expect(graphs).toHaveBeenCalledBefore(play);
  expect(graphs.mock.lastCall?.[0].tracks[0].clips[0].length).toBe(9 * rate);
});

describe('places the cursor', () => {
  test.each([
    ['at the start', {}, [rate, rate]],
    ['at the frame where it stopped', { returnToStart: false }, [1.5 * rate, 1.5 * rate]],
    ['at the start with the second press', { returnToStartOn: 'second' }, [1.5 * rate, rate]],
  ])('%s', async (_, prefs, [first, then]) => {
    for (const [key, value] of Object.entries(prefs)) app.prefs.set(key as never, value as never);
    file.setCursor(rate);
    await app.play();
    vi.spyOn(app.engine, 'position', 'get').mockReturnValue(1.5 * rate);
    app.stop();
    expect(file.cursor).toBe(first);
    app.stop();
    expect(file.cursor).toBe(then);
  });

  test('after the last frame of a played range', async () => {
    app.prefs.set('returnToStart', false);
    await app.play({ from: 100, to: 5000 });
    await new Promise((resolve) => app.engine.once('ended', resolve));
    expect(file.cursor).toBe(5000);
  });
});

test.each([
  ['at most one every 45 ms', 0, 1044],
  ['which last until after the latency of effects', 2400, 1094],
])('scrubs in snippets, %s, and stops by itself', async (_, latency, tooSoon) => {
  app.prefs.set('scrubAudio', true);
  vi.spyOn(app.engine, 'mixLatencyFrames', 'get').mockReturnValue(latency);
  const play = vi.spyOn(app.engine, 'play');
  const clock = vi.spyOn(performance, 'now').mockReturnValue(1000);
  const first = app.transport.scrub(1000);
  clock.mockReturnValue(tooSoon);
  await Promise.all([first, app.transport.scrub(1200)]);
  clock.mockRestore();
  expect(play.mock.calls).toEqual([[{ from: 1000, to: 1000 + 3360, withPreRoll: false }]]);
  await expect.poll(() => app.transport.scrubbing).toBe(false);
  expect([app.engine.playing, file.cursor]).toEqual([false, 0]);
});

test('reports why playback fails', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  vi.spyOn(app.engine, 'play').mockRejectedValue(new DOMException('No device', 'InvalidStateError'));
  const notify = vi.spyOn(app, 'notify');
  await app.play();
  expect(notify).toHaveBeenCalledWith('Playback is not available in this browser.', { error: true });
});
