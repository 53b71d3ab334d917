/*
 * Tests Cut, Copy, Paste and Delete by running the real commands on a session in an app. Most
 * tests select clips, a time range or a cursor position, run the commands, and compare the rows
 * and times of the clips afterwards. They cover partial clips, groups, repeated pastes, pastes
 * into other sessions, differing sample rates and stacking order.
 */
import { expect, test, vi } from 'vitest';
import { SessionDocument } from '../../session/document';
import { groupClips } from '../../session/edits/groups';
import { clipEnd } from '../../session/queries';
import { insertDocs } from '../../session-work/media/insert';
import { createChannel, openAudio } from '../../waveform/commands/test-app';
import { addConstantSource, createSession, showSession } from '../test-session';

/**
 * Frames in a second at 48000 Hz, the unit of clip positions here.
 */
const second = 48000;

/** The row, start and end of each clip, in seconds. */
const places = ({ state }: SessionDocument) =>
  state.clips.map((clip) => [
    state.tracks.findIndex(({ id }) => id === clip.trackId),
    clip.start / second,
    clipEnd(clip) / second,
  ]);

test('cuts and copies within the time selection only if a selected clip is in it', async () => {
  const { app, session } = await showSession({ id: 'a' }, { id: 'b', start: 10 * second });
  session.setSelection(0, second);
  session.selectClips(['b']);
  // The range from 0 to 1 s contains only the unselected clip, so the range is ignored and the
  // whole selected clip is cut.
  await app.commands.run('edit.cut');
  expect(places(session)).toEqual([[0, 0, 1]]);
  session.history.undo();

  // Now the selected clip is in the range: a quarter of a second is copied, and deleting it leaves
  // a gap between two pieces.
  session.setSelection(0.25 * second, 0.5 * second);
  session.selectClips(['a']);
  await app.commands.run('edit.copy');
  await app.commands.run('edit.delete');
  expect(places(session).slice(0, 2)).toEqual([
    [0, 0, 0.25],
    [0, 0.5, 1],
  ]);
  session.setCursor(20 * second);
  await app.commands.run('edit.paste');
  expect(places(session).at(-1)).toEqual([0, 20, 20.25]);
  // The pasted piece starts at 20 s on the timeline but still plays from 0.25 s into its source.
  expect(session.state.clips.at(-1)!.offset).toBe(0.25 * second);
});

test('repeated deletions of time apply to all pieces of a selected clip', async () => {
  const { app, session } = await showSession({ id: 'a' });
  session.selectClips(['a']);
  // The first deletion leaves 0 to 0.2 and 0.3 to 1. The next two hit the right-hand remainders,
  // which works only if every remaining piece stays selected.
  for (const [start, command] of [
    [0.2, 'edit.delete'],
    [0.6, 'edit.cut'],
    [0.4, 'edit.delete'],
  ] as const) {
    session.setSelection(start * second, (start + 0.1) * second);
    await app.commands.run(command);
  }
  // The gaps stay open. Edges that come from a sum are compared loosely, as 0.2 + 0.1 is slightly
  // more than 0.3 in floating point.
  expect(places(session)).toEqual([
    [0, 0, 0.2],
    [0, expect.closeTo(0.3), 0.4],
    [0, 0.5, 0.6],
    [0, expect.closeTo(0.7), 1],
  ]);
});

test('deletes whole groups, and reports the deleted clips on hidden tracks', async () => {
  const { app, session } = await showSession({ id: 'a' }, { id: 'b' }, { id: 'c' });
  const { tracks } = session.state;
  const notices: string[] = [];
  app.on('notice', (text) => notices.push(text));
  // The second clip goes to another track and into a group with the first; then its track is
  // hidden.
  session.changeClips('Move', ['b'], { trackId: tracks[1].id, start: 5 * second });
  session.apply('Group', groupClips(session.state, ['a', 'b']));
  await app.commands.run('mt.toggleTrackVisibility', { id: tracks[1].id });
  session.selectClips(['a']);
  // With a time selection only the first half of the clip goes. Its partner at 5 s is outside the
  // range and stays, so there is no notice.
  session.setSelection(0, second / 2);
  await app.commands.run('edit.delete');
  expect(notices).toEqual([]);
  // An empty range makes the next deletion take whole clips, and with them the rest of their
  // group.
  session.setSelection(0, 0);
  await app.commands.run('edit.delete');
  expect(session.state.clips.map(({ id }) => id)).toEqual(['c']);
  expect(notices).toEqual(['Also deleted, on hidden tracks: 1 clip of the same group.']);
  // This clip has no group, so deleting it adds no second notice.
  session.selectClips(['c']);
  await app.commands.run('edit.delete');
  expect(notices).toHaveLength(1);
});

test('pasted clips keep their distances, and missing tracks are added', async () => {
  const { app, session } = await showSession({ id: 'a' }, { id: 'b', start: 2 * second });
  const { tracks } = session.state;
  session.changeClips('Move', ['b'], { trackId: tracks[2].id, z: 4 });
  // Selected in reverse order on purpose: the earliest clip must still land at the cursor, and the
  // other one 2 s later and two rows below.
  session.selectClips(['b', 'a']);
  await app.commands.run('edit.copy');
  session.setCursor(10 * second);
  await app.commands.run('edit.paste');
  expect(places(session).slice(2)).toEqual([
    [0, 10, 11],
    [2, 12, 13],
  ]);
  session.history.undo();
  // The last of six tracks is selected, so the lower clip needs row 7, and two tracks must be
  // added to reach it.
  session.selectTrack(tracks[5].id);
  session.setCursor(5 * second);
  await app.commands.run('edit.paste');
  expect(places(session).slice(2)).toEqual([
    [5, 5, 6],
    [7, 7, 8],
  ]);
  expect(session.state.tracks.map(({ name }) => name).slice(-2)).toEqual(['Track 7', 'Track 8']);
  // Pasted clips keep their stacking order, above all existing clips.
  expect(session.state.clips.map(({ z }) => z)).toEqual([0, 4, 4, 5]);
});

test('repeated pasting inserts clips on the same tracks, in any order of the copied clips', async () => {
  const { app, session } = await showSession({ id: 'low' }, { id: 'high' });
  session.changeClips('Move', ['low'], { trackId: session.state.tracks[2].id });
  session.selectClips(['high', 'low']);
  await app.commands.run('edit.copy');
  // The second round checks that the first paste does not shift the target: the rows must be 0 and
  // 2 again.
  for (const seconds of [10, 20]) {
    session.setCursor(seconds * second);
    await app.commands.run('edit.paste');
    expect(places(session).slice(-2)).toEqual([
      [0, seconds, seconds + 1],
      [2, seconds, seconds + 1],
    ]);
  }
});

test('a pasted clip keeps its source if the session has another one with the same id', async () => {
  const { app, session } = await showSession();
  const source = addConstantSource(session, 0.25);
  // Refers to the source twice, directly and through its stretch, so both references can be
  // checked after pasting.
  const clip = { sourceId: source, stretch: { sourceId: source, mode: 'rendered', ratio: 1 } as never };
  const { state } = createSession(clip);
  // The clip was made in a separate session, so its track id has to be replaced with one from this
  // session.
  session.apply('Clip', {
    ...session.state,
    clips: state.clips.map((c) => ({ ...c, trackId: session.selectedTrack! })),
  });
  session.selectClips([session.state.clips[0].id]);
  await app.commands.run('edit.copy');

  const older = createSession();
  // Same id, but a level of 0.75 instead of 0.25, which tells the two sources apart.
  older.addSource({ id: source, name: 'Tone', channels: [createChannel(second, () => 0.75)] });
  app.addDocument(older);
  await app.commands.run('edit.paste');
  // Measured after the first paste, which brings the source along. The second paste must reuse it
  // rather than add another.
  const { size } = older.pool;
  await app.commands.run('edit.paste');
  expect(older.pool.size).toBe(size);
  const [pasted] = older.state.clips;
  const level = (id: string) => older.pool.get(id)!.channels[0].toArray(0, 1)[0];
  // Both references of the pasted clip lead to the copied audio, while the shared id still leads
  // to the audio that was there before.
  expect([level(pasted.sourceId), level(pasted.stretch!.sourceId), level(source)]).toEqual([
    0.25, 0.25, 0.75,
  ]);
});

test('resamples pasted audio, and rejects clips from sessions with another sample rate', async () => {
  const { app, session } = await showSession();
  const channels = [createChannel(44100, () => 0.5)];
  app.clipboard = { type: 'audio', sampleRate: 44100, channels };
  // Not awaited yet: the cursor moves while the paste is running, and the clip must still land at
  // 0, where the cursor was at the start.
  const pasting = app.commands.run('edit.paste');
  session.setCursor(9000);
  await pasting;
  // The 44100 frames also became 48000, a full second at the session's rate.
  expect(places(session)).toEqual([[0, 0, 1]]);
  expect(app.documents.map(({ name }) => name)).toContain('Pasted Audio.wav');
  expect(app.active).toBe(session);

  // Clips are not resampled like plain audio: the different rate alone leads to a notice, even
  // with no clips on the clipboard.
  app.clipboard = { type: 'clips', sampleRate: 44100, clips: [], pool: new Map() };
  const notify = vi.spyOn(app, 'notify');
  await app.commands.run('edit.paste');
  expect(notify.mock.lastCall![0]).toMatch('another sample rate cannot be pasted here');
});

test.each([false, true])(
  'a pasted clip plays the current state of its file (its session closed: %s)',
  async (closes) => {
    const { app, session } = await showSession();
    const file = openAudio(app, [createChannel(second, () => 0.25)]);
    app.activate(session);
    await insertDocs(app, session, [file]);
    await app.commands.run('edit.copy');
    // The file changes after copying, in both level and length, so a paste of the old audio would
    // show.
    file.apply('Edit', { ...file.state, channels: [createChannel(second / 2, () => 0.75)] });
    // Closes only the session; the file stays open and can still supply its current audio.
    if (closes) await app.closeDocument(session, { force: true });
    const other = app.addDocument(new SessionDocument());
    await app.commands.run('edit.paste');
    const [{ sourceId, length }] = other.state.clips;
    expect([other.pool.get(sourceId)!.channels[0].toArray(0, 1)[0], length]).toEqual([0.75, second / 2]);
  },
);

test('pasted clips keep their stacking order', async () => {
  const { app, session } = await showSession(
    { id: 'short', start: second / 4, length: second / 2 },
    { id: 'over' },
  );
  // Selected from top to bottom, against the order of the clips, so the result cannot simply
  // follow the selection.
  session.selectClips(['over', 'short']);
  await app.commands.run('edit.copy');
  session.setCursor(20 * second);
  await app.commands.run('edit.paste');
  // The short clip comes first because it lies below the other one.
  const lengths = session.state.clips.slice(2).map(({ length }) => length / second);
  expect(lengths).toEqual([0.5, 1]);
});
