/*
 * Follows audio from open files to a finished mix: files are placed as clips, their audio is held
 * in the session's pool at its sample rate, and later edits or undo steps of a file change its
 * clips. Resampling and pending edits take time, so some tests wait with whenSettled or a poll.
 * Others leave out the wait, to check that rendering, mixdown or opening still gets the latest
 * audio.
 */
import { expect, test } from 'vitest';
import type { AudioDocument } from '../audio/audio-document';
import { deleteRange } from '../audio/edits';
import type { App } from '../core/app';
import { createMarker } from '../core/documents/markers';
import { SessionDocument } from '../session/document';
import { moveClips, updateClips } from '../session/edits/clips';
import { insertDocs, insertFiles } from '../session-work/media/insert';
import { sourceFromDocument } from '../session-work/media/linked-sources';
import { createMixdownDocument, renderSession } from '../session-work/renders/mixdown';
import { createChannel, openAudio } from '../waveform/commands/test-app';
import { showSession } from './test-session';

const wave = (length: number) => createChannel(length, (frame) => Math.sin(frame / 10) / 2);
const samples = ({ state }: AudioDocument) => state.channels.map((channel) => channel.toArray());

test('inserts files, follows their edits, and mixes them bit-exactly', async () => {
  const { app, session } = await showSession();
  const [take, other] = [wave(100_000), wave(30_000)].map((channel) => openAudio(app, [channel, channel]));
  app.activate(session);
  session.selectTrack(session.state.tracks[5].id);
  await insertDocs(app, session, [take, other], { at: 1000 });
  const { clips, tracks } = session.state;
  expect(clips.map(({ start, length, trackId }) => [start, length, trackId])).toEqual([
    [1000, 100_000, tracks[5].id],
    [1000, 30_000, tracks[6].id],
  ]);
  expect(session.history.undoLabel).toBe('Insert Files');

  const [clip] = clips;
  // Only this clip may sound, because the second one overlaps it from frame 1000 to 31,000. The
  // range covers the clip exactly, so the mix has the length of the file.
  const channels = await renderSession(app, session, {
    clipIds: new Set([clip.id]),
    start: 1000,
    end: 101_000,
  });
  expect(samples(createMixdownDocument(app, session, channels, 'Mix'))).toEqual(samples(take));

  // Kept for a check by identity: after both undo steps, the session has to hold this very array
  // of clips again, although amendView changed the state in between.
  const placed = session.state;
  take.apply('Delete', deleteRange(take.state, 50_000, 100_000));
  expect(session.state.clips[0].length).toBe(50_000);
  expect(session.history.undoLabel).toBe('Fit Clips to Source');
  take.apply('Delete', deleteRange(take.state, 0, 50_000));
  // Changes of the view are no edits.
  session.amendView((state) => ({ ...state, metronome: true }));
  take.history.undo();
  take.history.undo();
  expect(session.state.clips).toBe(placed.clips);

  // Undo keeps the session edits made since. Edits of a clip's edge have priority.
  take.apply('Delete', deleteRange(take.state, 10_000, 100_000));
  // The file shrinks to 10,000 and then to 5,000 frames. The first undo gives back 10,000, the
  // second the whole 100,000, and the clip stays at 1000 + 700 = 1700 throughout.
  take.apply('Delete', deleteRange(take.state, 5_000, 10_000));
  session.apply('Move', moveClips(session.state, [clip.id], 700));
  take.history.undo();
  expect(session.state.clips[0]).toMatchObject({ start: 1700, length: 10_000 });
  take.history.undo();
  expect(session.state.clips[0]).toEqual({ ...clip, start: 1700, z: session.state.clips[0].z });
  take.apply('Delete', deleteRange(take.state, 10_000, 100_000));
  session.apply('Trim', updateClips(session.state, [clip.id], { length: 9000 }));
  take.history.undo();
  // The trim to 9000 came after the fit to 10,000, so undoing the deletion leaves the length
  // alone.
  expect(session.state.clips[0].length).toBe(9000);

  // The restored clip ends before a clip that was moved there since.
  session.changeClips('Whole', [clip.id], { length: 100_000 });
  take.apply('Delete', deleteRange(take.state, 10_000, 100_000));
  // The shortened clip spans 1700 to 11,700, so 20,000 is free. After the undo it can grow no
  // further than 20,000, hence a length of 20,000 - 1700 = 18,300.
  session.changeClips('Close the gap', [clips[1].id], { trackId: clip.trackId, start: 20_000 });
  take.history.undo();
  expect(session.state.clips[0]).toMatchObject({ start: 1700, length: 18_300 });
});

test('inserts files at the original position, even if they take long to open', async () => {
  const { app, session } = await showSession();
  const file = openAudio(app, [wave(1000)]);
  // Moves the selection and the cursor while insertFiles waits for the file. The clip must still
  // start at 500 on the first track, so the place has to be settled before the wait.
  const openItems = async () => {
    session.selectTrack(session.state.tracks[3].id);
    session.setCursor(9000);
    return [file];
  };
  app.files = { openItems } as unknown as App['files'];
  session.setCursor(500);
  await insertFiles(app, session, []);
  expect(session.state.clips[0]).toMatchObject({ trackId: session.state.tracks[0].id, start: 500 });
});

test('inserted clips avoid others, but dropped clips stay at the drop position', async () => {
  const { app, session } = await showSession();
  const insert = async (level: number) => {
    openAudio(app, [createChannel(48_000, () => level)]);
    await app.commands.run('mt.insertFiles');
  };
  await insert(0.1);
  await insert(0.2);
  // The second clip covers frames 0 to 47,999 of its track, so a clip at 48,000 touches it without
  // overlapping and may share the track.
  session.setCursor(48_000);
  await insert(0.4);
  const { tracks } = session.state;
  // An explicit track and frame take the place of the search for a free spot, so this clip lies on
  // top of the first one.
  await insertDocs(app, session, [app.documents[1]], { trackId: tracks[0].id, at: 0 });
  const places = session.state.clips.map(({ trackId, start }) => [
    tracks.findIndex(({ id }) => id === trackId),
    start,
  ]);
  expect(places).toEqual([
    [0, 0],
    [1, 0],
    [1, 48_000],
    [0, 0],
  ]);
});

test('a session created for a file with a low sample rate uses at least 44.1 kHz', async () => {
  const { app, session } = await showSession();
  // Without this session, the command has to create one. One second of audio, 8000 frames, then
  // becomes 44,100 frames at the new session's rate.
  await app.closeDocument(session, { force: true });
  openAudio(app, [wave(8000)], { sampleRate: 8000 });
  await app.commands.run('edit.insertIntoSession');
  expect([app.active!.sampleRate, app.active!.length]).toEqual([44_100, 44_100]);
});

test('plays all channels of a 5.1 file: on a 5.1 track, or downmixed in a stereo session', async () => {
  const { app, session } = await showSession();
  const levels = [0.1, 0.2, 0.3, 0.4, 0.5, 0.6];
  const file = openAudio(
    app,
    levels.map((level) => createChannel(48_000, () => level)),
  );
  const mix = async () => {
    const channels = await renderSession(app, session);
    // Reads one frame from the middle of the constant signal and rounds it, since 32-bit samples
    // can't hold 0.1 exactly.
    return channels.map((channel) => Number(channel.toArray(24_000, 24_001)[0].toFixed(4)));
  };
  await insertDocs(app, session, [file]);
  // Centre and surrounds are added at 0.7071, and the fourth channel is left out: 0.1 + 0.7071 ×
  // (0.3 + 0.5) = 0.6657 on the left, 0.2 + 0.7071 × (0.3 + 0.6) = 0.8364 on the right.
  expect(await mix()).toEqual([0.6657, 0.8364]);
  const { master, tracks } = session.state;
  session.apply('5.1', { ...session.state, clips: [], master: { ...master, channels: 6 } });
  // The clip goes to the last track rather than to the requested tracks[0], and with a master of
  // six channels each level arrives unmixed.
  await insertDocs(app, session, [file], { trackId: tracks[0].id });
  expect(await mix()).toEqual(levels);
  const six = session.state.tracks.at(-1)!;
  expect(session.state.clips).toMatchObject([{ trackId: six.id }]);
  const stereo = openAudio(app, file.state.channels.slice(0, 2));
  await insertDocs(app, session, [file, stereo], { trackId: tracks.at(-1)!.id, at: 48_000 });
  const { clips, tracks: after } = session.state;
  expect(clips.slice(1).map(({ trackId }) => trackId)).toEqual([six.id, after.at(-1)!.id]);

  const { sampleRate, channels } = file.state;
  app.clipboard = { type: 'audio', sampleRate, channels };
  session.apply('Delete', { ...session.state, clips: [] });
  session.selectTrack(tracks[0].id);
  session.setCursor(0);
  app.activate(session);
  await app.commands.run('edit.paste');
  expect(await mix()).toEqual(levels);
  expect(session.state.clips).toMatchObject([{ trackId: six.id }]);
});

test('resamples a file once for all of its clips', async () => {
  const { app, session } = await showSession();
  const file = openAudio(app, [wave(44_100)], { sampleRate: 44_100 });
  await insertDocs(app, session, [file]);
  await insertDocs(app, session, [file], { trackId: null });
  const [one, two] = session.state.clips;
  expect([one.length, one.sourceId]).toEqual([48_000, two.sourceId]);
  expect(session.state.tracks.at(-1)).toMatchObject({ id: two.trackId, channels: 1, name: 'Track 7' });
  const { channels } = session.pool.get(one.sourceId)!;
  file.apply('Add Marker', { ...file.state, markers: [createMarker({ start: 10 })] });
  await session.whenSettled();
  // A marker leaves the samples as they are, so the pool has to keep the same array instead of
  // resampling again.
  expect(session.pool.get(one.sourceId)!.channels).toBe(channels);
});

test('a mix includes the latest edits of a resampled file', async () => {
  const { app, session } = await showSession();
  const file = openAudio(app, [createChannel(44_100, () => 0.25)], { sampleRate: 44_100 });
  await insertDocs(app, session, [file]);
  file.apply('Louder', { ...file.state, channels: [createChannel(44_100, () => 0.5)] });
  // No whenSettled comes before this: rendering itself has to wait until the edited file is
  // resampled.
  const [left] = await renderSession(app, session);
  expect(left.toArray(24_000, 24_001)[0]).toBeCloseTo(0.5, 3);

  // Also a pending edit, such as a loudness match.
  const quiet = { ...file.state, channels: [createChannel(44_100, () => 0.125)] };
  // The edit is recorded only when the promise runs, after this statement, so rendering has to
  // wait for the file's pending work first.
  file.addPendingWork(Promise.resolve().then(() => file.record('Quieter', quiet)));
  const [quieter] = await renderSession(app, session);
  expect(quieter.toArray(24_000, 24_001)[0]).toBeCloseTo(0.125, 3);

  file.apply('Delete', deleteRange(file.state, 0, 22_050));
  await session.whenSettled();
  expect(session.length).toBe(24_000);
  file.history.undo();
  app.activate(session);
  // Nothing waits for the undo, so the mixdown has to take its length after the clip is back at
  // 48,000 frames.
  await app.commands.run('mt.mixdownAll');
  expect(app.active!.length).toBe(48_000);
});

test('discarded edits of a closed file don’t change the session', async () => {
  const { app, session } = await showSession();
  const source = { type: 'local' } as const;
  const file = openAudio(app, [createChannel(44_100, () => 0.25)], { sampleRate: 44_100, source });
  await insertDocs(app, session, [file]);
  file.apply('Louder', { ...file.state, channels: [createChannel(44_100, () => 0.5)] });
  // Closing throws away the unsaved edit, so the source must play at 0.25 again and not at 0.5.
  await app.closeDocument(file, { force: true });
  await session.whenSettled();
  const { sourceId } = session.state.clips[0];
  expect(session.pool.get(sourceId)!.channels[0].toArray(24_000, 24_001)[0]).toBeCloseTo(0.25, 3);
});

test('includes edits that are made while a file is being inserted or a session is being opened', async () => {
  const { app, session } = await showSession();
  const file = openAudio(app, [wave(44_100)], { sampleRate: 44_100 });
  const inserting = insertDocs(app, session, [file]);
  // The file is halved before the insert is done. The clip may adapt a little later, hence the
  // poll for 24,000 frames.
  file.apply('Delete', deleteRange(file.state, 0, 22_050));
  await inserting;
  await expect.poll(() => session.state.clips[0].length).toBe(24_000);

  const opening = new SessionDocument({ sampleRate: 44_100 });
  const source = await sourceFromDocument(opening, file);
  // This edit falls between making the source and adding the session. The addition has to catch up
  // at once, without a wait: 22,050 - 50 = 22,000 frames.
  file.apply('Delete', deleteRange(file.state, 0, 50));
  app.addDocument(opening);
  expect(opening.sourceLength(source)).toBe(22_000);
});
