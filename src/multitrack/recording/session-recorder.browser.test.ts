import { expect, test, vi } from 'vitest';
import { AudioDocument, openAudioDocuments } from '../../audio/audio-document';
import { readZip } from '../../files/formats/zip';
import { registerFiles } from '../../files/registration';
import { registerRecording } from '../../recording/registration';
import type { SessionDocument } from '../../session/document';
import { updateTrack } from '../../session/edits/tracks';
import { buildSessionZip } from '../files/archive';
import { showSession } from '../test-session';

const second = 48_000;

async function open(...clips: Parameters<typeof showSession>) {
  const { app, session } = await showSession(...clips);
  registerFiles(app);
  registerRecording(app);
  const [{ id }] = session.state.tracks;
  session.history.amend(updateTrack(session.state, id, { arm: true }));
  const notices: string[] = [];
  app.on('notice', (message) => notices.push(message));
  const run = (command: string) => app.commands.run(command);
  const idle = () => expect.poll(() => app.recorder!.active).toBe(false);
  const names = () => openAudioDocuments(app).map(({ name }) => name);
  const steps = () => session.history.entries.slice(1).map(({ label }) => label);
  return { app, session, id, notices, run, idle, names, steps };
}

test('a take fills the selection exactly, after a pre-roll', async () => {
  const { app, session, id, run, idle, names, steps } = await open({ length: second });
  session.setSelection(second / 2, second);
  app.prefs.set('prerollSeconds', 0.25);
  app.prefs.set('prerollCountdown', true);
  const starts: number[] = [];
  app.on('transport', (state) => state === 'playing' && starts.push(app.transport.playStart!));
  await run('transport.record');
  expect(document.body.textContent).toContain('Recording in 1');
  await idle();
  expect(document.body.textContent).not.toContain('Recording in');
  expect(starts[0]).toBe(second / 4);
  const [take] = session.clipSelection;
  expect(take).toMatchObject({ trackId: id, start: second / 2, length: second / 2, mute: false });
  expect([names(), steps()]).toEqual([['Track 1_Take.wav'], ['Record']]);
  expect(session.sourceLength(take.sourceId)).toBe(second / 2);
  expect([app.recording, app.engine.input, app.statusMessage]).toEqual([false, null, 'Recorded 0.5 seconds']);
});

test('each pass of a loop is a take, of which the last complete one is audible, whatever is selected meanwhile', async () => {
  const { app, session, run, idle, steps } = await open();
  session.setSelection(0, second / 2);
  app.prefs.set('loop', true);
  await run('transport.record');
  session.setSelection(0, 30 * second);
  await run('transport.loop');
  let passes = 0;
  app.engine.on('jump', () => passes++);
  await expect.poll(() => passes).toBeGreaterThanOrEqual(2);
  await run('transport.stop');
  await idle();
  const takes = session.state.clips;
  expect(takes.length).toBeGreaterThanOrEqual(2);
  expect(takes.map(({ mute }) => mute)).toEqual(takes.map((_, index) => index < takes.length - 1));
  expect(new Set(takes.map(({ start, length }) => `${start}+${length}`))).toEqual(
    new Set([`0+${second / 2}`]),
  );
  expect(steps()).toEqual(['Record Takes']);
  expect(app.statusMessage).toBe(`Recorded ${(takes.length / 2).toFixed(1)} seconds`);
});

test('a recording starts when the latency of the output is stable', async () => {
  const { app, run, idle } = await open({ length: second });
  let latency = 1.4;
  const late = vi.spyOn(AudioContext.prototype, 'outputLatency', 'get').mockImplementation(() => latency);
  const recording = run('transport.record');
  await expect.poll(() => app.engine.input).toBeTruthy();
  await new Promise((resolve) => setTimeout(resolve, 200));
  expect([app.recorder!.phase, app.engine.playing]).toEqual(['opening', false]);
  latency = 0.02;
  await recording;
  expect([app.recorder!.phase, app.engine.playing]).toEqual(['recording', true]);
  await run('transport.stop');
  await idle();
  late.mockRestore();
});

test('a double click on Stop ends the recording and starts no other', async () => {
  const { app, session, run, idle, names } = await open();
  session.setCursor(2 * second);
  await run('transport.record');
  await expect.poll(() => app.recorder!.take?.length ?? 0).toBeGreaterThan(second / 4);
  void run('transport.stop');
  await run('transport.stop');
  await idle();
  expect([names(), app.engine.input]).toEqual([['Track 1_Take.wav'], null]);
  expect(session.clipSelection[0].start).toBe(2 * second);
});

test('the view follows a recording past the end of an empty session', async () => {
  const { session, run, idle } = await open();
  session.setView(30 * second, 60 * second);
  session.setCursor(59.8 * second);
  await run('transport.record');
  await expect.poll(() => session.view.end, { timeout: 5000 }).toBeGreaterThan(60 * second);
  await run('transport.stop');
  await idle();
});

test('tracks that were recorded together share their audio, also in an archive and after reopening it', async () => {
  const { app, session, run, idle } = await open();
  const { tracks } = session.state;
  session.history.amend({ ...session.state, tracks: tracks.map((track) => ({ ...track, arm: true })) });
  await run('transport.record');
  await expect.poll(() => app.recorder!.take?.length ?? 0).toBeGreaterThan(second / 4);
  await run('transport.stop');
  await idle();
  const archive = await buildSessionZip(session);
  expect([...(await readZip(archive)).keys()]).toHaveLength(2);
  const [opened] = await app.files!.openItems([new File([archive], 'a.zip')]);
  const sources = [...(opened as SessionDocument).pool.values()];
  expect(new Set(sources.map(({ docId }) => docId)).size).toBe(tracks.length);
  expect(new Set(sources.map(({ channels }) => channels)).size).toBe(1);
  const recorded = session.pool.get(session.state.clips[0].sourceId)!;
  expect(sources[0].channels[0].toArray()).toEqual(recorded.channels[0].toArray());
});

test('a click on the lanes does not move the playhead during a recording', async () => {
  const { app, session, run, idle } = await open();
  await run('transport.record');
  await expect.poll(() => app.recorder!.take?.length ?? 0).toBeGreaterThan(second / 4);
  app.currentView!.seek!(20 * second);
  await expect.poll(() => app.recorder!.take!.length).toBeGreaterThan(second / 2);
  expect(app.engine.position).toBeLessThan(10 * second);
  await run('transport.stop');
  await idle();
  expect(session.clipSelection[0].start).toBe(0);
});

test('a recording and its playback continue when another document is activated', async () => {
  const { app, session, id, run, idle, notices } = await open({ length: 60 * second });
  await run('transport.record');
  await expect.poll(() => app.recorder!.take?.length ?? 0).toBeGreaterThan(second / 4);
  const file = app.addDocument(AudioDocument.blank({ name: 'Other.wav', sampleRate: second, channels: 1 }));
  const before = app.engine.position;
  await run('transport.toggle');
  await run('transport.shuttleForward');
  await expect.poll(() => app.engine.position).toBeGreaterThan(before + second / 2);
  expect(notices).toEqual(['This file can be played when the recording has ended.']);
  expect([app.active, file.cursor, app.playhead, app.recorder!.active]).toEqual([file, 0, 0, true]);
  await run('transport.stop');
  await idle();
  const [take] = session.clipSelection;
  expect(take).toMatchObject({ trackId: id, start: 0 });
  expect(take.length).toBeGreaterThan(before + second / 2);
});

test('a track that is being recorded is not deleted as empty, and the take of a deleted one stays as a file', async () => {
  const { app, session, id, run, idle, notices } = await open();
  await run('transport.record');
  await expect.poll(() => app.recorder!.take?.length ?? 0).toBeGreaterThan(second / 4);
  await run('mt.deleteEmpty');
  expect(session.state.tracks.map((track) => track.id)).toEqual([id]);
  await app.commands.run('mt.deleteTrack', { id });
  await run('transport.stop');
  await idle();
  expect(notices).toEqual(['The track is gone. The take is in "Track 1_Take.wav".']);
});

test('both channels of a take stay when its stereo track is deleted beside a mono one', async () => {
  const { app, session, id, run, idle, notices } = await open();
  const [stereo, mono] = session.state.tracks;
  const tracks = [stereo, { ...mono, channels: 1, arm: true } as const];
  session.history.amend({ ...session.state, tracks });
  await run('transport.record');
  await expect.poll(() => app.recorder!.take?.length ?? 0).toBeGreaterThan(second / 4);
  await app.commands.run('mt.deleteTrack', { id });
  await run('transport.stop');
  await idle();
  expect(session.state.clips.map(({ trackId }) => trackId)).toEqual([mono.id]);
  expect(openAudioDocuments(app).map(({ name, channelCount }) => [name, channelCount])).toEqual([
    [`${mono.name}_Take.wav`, 1],
    [`${stereo.name}_Take.wav`, 2],
  ]);
  expect(notices).toEqual([`The track is gone. The take is in "${stereo.name}_Take.wav".`]);
});

test('closing a session keeps the take that is being recorded', async () => {
  const { app, session, run, names } = await open();
  await run('transport.record');
  await expect.poll(() => app.recorder!.take?.length ?? 0).toBeGreaterThan(second / 4);
  await app.closeDocument(session, { force: true });
  expect(names()).toEqual(['Track 1_Take.wav']);
  expect([app.recorder!.active, app.engine.playing]).toEqual([false, false]);
});

test('a missing microphone is not blamed on the permission', async () => {
  const { app, notices, run } = await open();
  const ask = vi.spyOn(navigator.mediaDevices, 'getUserMedia');
  ask.mockRejectedValueOnce(new DOMException('', 'NotFoundError'));
  await run('transport.record');
  ask.mockRestore();
  expect([app.recorder!.active, notices]).toEqual([false, [expect.stringMatching(/^No microphone/)]]);
});

test('without an armed track there is nothing to record into', async () => {
  const { app, session, id, notices, run } = await open();
  session.history.amend(updateTrack(session.state, id, { arm: false }));
  await run('transport.record');
  expect([app.recorder!.active, notices]).toEqual([
    false,
    ['Arm a track for recording first (the R button in its header).'],
  ]);
});
