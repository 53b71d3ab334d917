/*
 * Tests clip commands from start to finish: muting, splitting, ripple deletion, nudging, matching
 * levels, durations, gain, and access to sources. Each test builds a small session, runs commands
 * by id and checks the resulting state. For dialogs, the command is started without awaiting it,
 * the page is operated like a user would, and only then is the command awaited. Awaiting it
 * earlier would block the test, since the dialog would never be answered.
 */
import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import type { AudioDocument } from '../../audio/audio-document';
import { defaultAssistantSettings } from '../../session/assistant/defaults';
import { findClip } from '../../session/queries';
import { addConstantSource, createSession, showSession } from '../test-session';

const second = 48000;

test('Mute first mutes all selected clips, then unmutes all', async () => {
  // One clip is muted and the other is not, so flipping each clip separately would fail.
  const { app, session } = await showSession({ id: 'a', mute: true }, { id: 'b', start: 2 * second });
  session.selectClips(['a', 'b']);
  const muted = () => session.state.clips.map(({ mute }) => mute);
  await app.commands.run('clip.mute');
  expect([muted(), app.commands.isChecked('clip.mute')]).toEqual([[true, true], true]);
  await app.commands.run('clip.mute');
  expect(muted()).toEqual([false, false]);
});

test('without selected clips, splits those on the selected track', async () => {
  const { app, session } = await showSession({ id: 'a' }, { id: 'b' });
  // Hides the constant of the same name: in this test it is a track, so frames are written as
  // plain numbers.
  const [, second] = session.state.tracks;
  session.changeClips('Move', ['b'], { trackId: second.id });
  session.selectClips([]);
  session.selectTrack(second.id);
  // The playhead is in the middle of both clips, but only the one on the selected track may be
  // split.
  session.setCursor(24000);
  await app.commands.run('clip.split');
  expect(session.state.clips.map(({ id, length }) => [id === 'a', length])).toEqual([
    [true, 48000],
    [false, 24000],
    [false, 24000],
  ]);
  // The two halves now meet exactly at the playhead, so no clip has anything to divide there.
  await app.commands.run('clip.split');
  expect(app.statusMessage).toBe('No clip under the playhead to split');
});

test('repeated splits apply to the selected parts, and undo restores the selection', async () => {
  const { app, session } = await showSession({ id: 'a' }, { id: 'b' });
  session.changeClips('Move', ['b'], { trackId: session.state.tracks[1].id });
  session.selectClips(['a', 'b']);
  // The first split makes four clips. The second one, at 24000, makes six only if the right-hand
  // parts from 12000 on are selected.
  for (const frame of [12000, 24000]) {
    session.setCursor(frame);
    await app.commands.run('clip.split');
  }
  const starts = () => session.clipSelection.map(({ start }) => start);
  expect([session.state.clips.length, starts()]).toEqual([6, [24000, 24000]]);
  // Each undo also brings back the selection from before that split, and finally the two original
  // clips.
  session.history.undo();
  expect(starts()).toEqual([12000, 12000]);
  session.history.undo();
  expect([...session.selectedClips]).toEqual(['a', 'b']);
});

test('repeated ripple deletions apply to all pieces of a selected clip, and to the automation', async () => {
  const { app, session } = await showSession({ id: 'a' });
  const volume = [0, 40000].map((t) => ({ t, v: -t / 10000 }));
  session.changeTrack('Automate', session.selectedTrack!, { automation: { volume, pan: [] } });
  session.selectClips(['a']);
  // The later range goes first. It leaves pieces of 30000 and 17000 frames, and the second
  // deletion divides the first piece into 10000 and 19000, moving everything after it 1000 frames
  // to the left.
  for (const start of [30000, 10000]) {
    session.setSelection(start, start + 1000);
    await app.commands.run('edit.rippleTimeClips');
  }
  const { clips, tracks } = session.state;
  expect(clips.map(({ start, length }) => [start, length])).toEqual([
    [0, 10000],
    [10000, 19000],
    [29000, 17000],
  ]);
  // The last key was at 40000 and moved left by 1000 frames for each of the two deletions.
  expect(tracks[0].automation.volume.at(-1)!.t).toBe(38000);
});

test('the distance of a nudge depends on the zoom', async () => {
  const { app, session, view } = await showSession({ id: 'a', start: 10 * second });
  session.selectClips(['a']);
  // Shows 100 frames for each unit of the view's width. The two nudges then add up to 3000 frames,
  // or 30 such units.
  session.setView(0, 100 * view.width);
  await app.commands.run('clip.nudgeRight');
  await app.commands.run('clip.nudgeRight5');
  expect(session.state.clips[0].start).toBe(10 * second + 3000);

  // A session that was just activated has no view yet.
  const next = app.addDocument(createSession({ id: 'b', start: second }));
  next.selectClips(['b']);
  await app.commands.run('clip.nudgeDown');
  // Moving down changes only the track, so it works without a zoom to measure by.
  expect(next.state.clips[0]).toMatchObject({ start: second, trackId: next.state.tracks[1].id });
});

test('matches the levels of clips, with the default target if the field is empty', async () => {
  const { app, session } = await showSession();
  const trackId = session.selectedTrack!;
  // Constant levels of 0.5 and 0.1 have an RMS of about -6.02 and -20 dB, the values added to the
  // gains below.
  const [loud, quiet] = [addConstantSource(session, 0.5), addConstantSource(session, 0.1)];
  // The pool can stay empty, because the clips refer to sources that this session already has.
  app.clipboard = {
    type: 'clips',
    sessionId: session.id,
    sampleRate: second,
    clips: [loud, quiet].map((sourceId, index) => ({
      sourceId,
      trackId,
      start: index * second,
      length: second,
      trackOffset: 0,
    })),
    pool: new Map(),
  };
  await app.commands.run('edit.paste');
  for (const typed of ['', '-10']) {
    const matching = app.commands.run('clip.matchLoudness');
    const field = page.getByLabelText('Target (dB RMS):');
    // The default is shown again in both rounds, and an empty field falls back to it.
    await expect.element(field).toHaveValue('-6');
    await field.fill(typed);
    await page.getByRole('button', { name: 'Match' }).click();
    await matching;
    // The level after matching is that of the source plus the clip's gain. For a target of -10,
    // the gains are about -4 and 10 dB.
    const levels = session.state.clips.map(({ gain }, index) => gain + [-6.02, -20][index]);
    // Zero digits of precision allow a difference of less than 0.5 dB.
    for (const level of levels) expect(level).toBeCloseTo(typed ? -10 : -6, 0);
  }
});

test('sets the exact duration of stretched and remixed clips', async () => {
  const { app, session } = await showSession(
    { id: 'plain' },
    { id: 'remixed', length: second / 2 },
    { id: 'half of a remix', length: second / 4 },
  );
  const choices = { target: second / 2, edit: 0.5, balance: 0.5, maxJump: 0, xfade: 0, bpm: null };
  const music = { sourceId: addConstantSource(session), offset: 0, length: second };
  // Both clips get the same remix of half a second, but the last one plays only a quarter of a
  // second of it.
  session.changeClips('Remix', ['remixed', 'half of a remix'], {
    remix: { ...music, ...choices, segments: [[second / 2, second]] },
  });
  // Three ways to type the same duration: plain seconds, minutes with seconds, and a decimal comma
  // with a unit.
  for (const [id, typed] of [
    ['plain', '1.2345'],
    ['remixed', '0:01.2345'],
    ['half of a remix', '1,2345 s'],
  ]) {
    session.selectClips([id]);
    const stretching = app.commands.run('clip.stretch');
    await page.getByLabelText('Duration (s):').fill(typed);
    await page.getByRole('button', { name: 'OK' }).click();
    await stretching;
    // 1.2345 s at 48000 frames per second is exactly 59256 frames.
    expect(findClip(session.state, id)!.length).toBe(59_256);
  }
  // Lets the work started by the new durations finish before the test ends.
  await session.whenSettled();
});

test('a dialog applies to the clips that were selected when its command ran', async () => {
  const { app, session } = await showSession({ id: 'a', gain: -3 }, { id: 'b' });
  session.selectClips(['a']);
  const asked = app.commands.run('clip.gain');
  // Clears the selection while the dialog is open; the gain must still go to the first clip, and
  // only to it.
  session.selectClips([]);
  await page.getByLabelText('Gain (dB):').fill('-5');
  await page.getByRole('button', { name: 'OK' }).click();
  await asked;
  expect(session.state.clips.map(({ gain }) => gain)).toEqual([-5, 0]);
});

test('dialogs for several clips change only the edited fields', async () => {
  const stretch = { mode: 'realtime', ratio: 1.5, semitones: 0, formants: false, sourceId: 'tone' } as const;
  const { app, session } = await showSession({ id: 'a', gain: -3 }, { id: 'b', gain: -9, stretch });
  session.selectClips(['a', 'b']);
  // Opens a dialog, types a value if there is one, confirms, and returns the state afterwards.
  // Without a value, the field is left as it was shown.
  const confirm = async (command: string, label: string, typed?: string) => {
    const asked = app.commands.run(command);
    const field = page.getByLabelText(label);
    await expect.element(field).toBeVisible();
    if (typed !== undefined) await field.fill(typed);
    await page.getByRole('button', { name: 'OK' }).click();
    await asked;
    return session.state;
  };
  const before = session.state;
  // Compares identity, not content: confirming without an edit, or with an emptied field, must not
  // even create a new state.
  expect(await confirm('clip.gain', 'Gain (dB):')).toBe(before);
  expect(await confirm('clip.gain', 'Gain (dB):', '')).toBe(before);
  expect(await confirm('clip.stretch', 'Stretch (%):')).toBe(before);
  expect(await confirm('clip.stretch', 'Stretch (%):', '')).toBe(before);
  expect(await confirm('mt.sessionProperties', 'Tempo:', '')).toBe(before);
  const { clips } = await confirm('clip.gain', 'Gain (dB):', '-5');
  expect(clips.map(({ gain }) => gain)).toEqual([-5, -5]);
  // The id in the stretch settings above has no source behind it, so the clip gets a real one
  // before its pitch is changed.
  const tone = addConstantSource(session);
  session.changeClips('Source', ['b'], { stretch: { ...stretch, sourceId: tone } });
  const shifted = await confirm('clip.stretch', 'Pitch Shift:', '2');
  // Only the pitch is shared. The first clip had no stretch and gets a ratio of 1, while the
  // second keeps its 1.5.
  expect(
    shifted.clips.map((clip) => [clip.stretch!.mode, clip.stretch!.ratio, clip.stretch!.semitones]),
  ).toEqual([
    ['realtime', 1, 2],
    ['realtime', 1.5, 2],
  ]);
  await session.whenSettled();
});

test('opens the original of a stretched clip with the played range selected', async () => {
  const { app, session } = await showSession({ id: 'a' });
  // The original lasts 4 s, longer than the range the clip plays, so a selection of the whole file
  // would be noticed.
  const original = addConstantSource(session, 0.3, 4);
  // At a ratio of 2, the clip's second from 1 s to 2 s corresponds to 0.5 s to 1 s in the
  // original.
  session.changeClips('Stretch', ['a'], {
    offset: second,
    stretch: { mode: 'rendered', ratio: 2, semitones: 0, formants: false, sourceId: original },
  });
  await app.commands.run('clip.editSource', { id: 'a' });
  const file = app.active as AudioDocument;
  expect(file.length).toBe(4 * second);
  expect(file.selection).toMatchObject({ start: second / 2, end: second });
  // The session's source is now linked to the opened file.
  expect(session.pool.get(original)!.docId).toBe(file.id);
});

test('a unique copy refers to no other source', async () => {
  const original = { offset: 0, length: second, loop: false, stretch: null, remix: null };
  const { app, session } = await showSession({ id: 'a' });
  const settings = defaultAssistantSettings('music');
  // Together with the stretch below and the clip's own source, this makes three different sources
  // that one clip refers to.
  const duration = { on: true, seconds: 1, orig: { ...original, sourceId: addConstantSource(session) } };
  const stretch = { mode: 'realtime', ratio: 1, semitones: 0, formants: false } as const;
  session.changeClips('Duration', ['a'], {
    soundAssistant: { ...settings, duration },
    stretch: { ...stretch, sourceId: addConstantSource(session) },
  });
  session.selectClips(['a']);
  await app.commands.run('clip.uniqueCopy');
  // A reference left in any of these settings would show up here as a further source.
  expect([...session.usedSources]).toEqual([session.state.clips[0].sourceId]);
});
