import { describe, expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import type { AudioDocument } from '../../audio/audio-document';
import { SampleChannel } from '../../audio/samples';
import { createMarker } from '../../core/documents/markers';
import { createRackSlot } from '../../effects/rack/rack';
import { surroundDefaults } from '../../engine/mix/surround';
import { setTrackSend } from '../../session/edits/routing';
import { addTrack, updateTrack } from '../../session/edits/tracks';
import { createClip, type Track, type TrackChannels, type TrackSend } from '../../session/records';
import { showSession } from '../test-session';

const second = 48000;

/** Opens a session with two consecutive clips of a constant signal, on a track with these properties. */
async function open(track: Partial<Track> = {}) {
  const { app, session } = await showSession({ id: 'a' }, { id: 'b', start: second });
  session.history.amend(updateTrack(session.state, session.selectedTrack!, track));
  session.selectClips(['a', 'b']);
  const mixdown = async () => {
    await app.commands.run('mt.mixdownAll');
    const { channels } = (app.active as AudioDocument).state;
    await app.closeDocument(app.active, { force: true });
    app.activate(session);
    return channels.map((channel) => channel.toArray(second - 1000, second - 999)[0]);
  };
  return { app, session, mixdown };
}

test.each<[string, Partial<Track>, number]>([
  ['inverted', { invert: true }, -0.5],
  ['quieter', { volume: -6 }, 0.2506],
  ['equalized', { eq: { on: true, values: { gain: -6 } } }, 0.2506],
])('merged clips sound the same on a track that is %s', async (_, track, level) => {
  const { app, session, mixdown } = await open(track);
  const before = await mixdown();
  expect(before[0]).toBeCloseTo(level, 3);
  await app.commands.run('clip.merge');
  expect(session.state.clips).toHaveLength(1);
  const after = await mixdown();
  after.forEach((level, index) => expect(level).toBeCloseTo(before[index], 4));
});

describe('a bounced track and a bounced bus replace the originals in the mix', () => {
  const automation = { volume: [{ t: 0, v: -96 }, { t: second, v: -6 }], pan: [] }; // biome-ignore format: points
  test.each<[string, TrackChannels, Partial<Track>, TrackChannels | null, Partial<TrackSend>]>([
    ['with a panned stereo bus and a send', 2, { pan: 50, volume: -3 }, 2, { level: -6, pan: -30 }],
    ['with a pre-fader send', 2, { pan: 50, automation }, 2, { pre: true }],
    ['with a pre-fader send and its fader down', 2, { volume: -96 }, null, { pre: true }],
    [
      'placed by the 5.1 panner',
      6,
      { channels: 1, pan: 50, surround: { ...surroundDefaults, angle: 20 } },
      6,
      {},
    ],
    ['on a stereo bus in a 5.1 mix', 6, { pan: 50, volume: -3 }, 2, {}],
    ['with six channels', 6, { channels: 6, volume: -3 }, null, { level: -6 }],
  ])('%s', async (_, channels, fields, outputChannels, send) => {
    const { app, session, mixdown } = await open(fields);
    app.prefs.set('panLaw', 'equalPower');
    const id = session.selectedTrack!;
    const { state, track: reverb } = addTrack(session.state, { type: 'bus' });
    const sending = setTrackSend(state, id, 0, { target: reverb.id, ...send });
    const { state: extended, track: bus } = addTrack(sending, { type: 'bus', channels: outputChannels ?? 2 });
    const routed = updateTrack(extended, id, { output: outputChannels ? bus.id : 'master' });
    session.apply('Route', { ...routed, master: { ...routed.master, channels } });
    const before = await mixdown();
    expect(Math.max(...before)).toBeGreaterThan(0.1);
    for (const original of [id, reverb.id]) {
      session.selectTrack(original);
      await app.commands.run('mt.bounceTrack');
      session.changeTrack('Mute', original, { mute: true });
      expect(await mixdown()).toEqual(before.map((level) => expect.closeTo(level, 5)));
    }
  });
});

test('mixdowns and merged clips include the tail, up to the next clip', async () => {
  const { app, session } = await open();
  const fx = [createRackSlot('echo')];
  session.changeClips('Echo', ['b'], { fx });
  await app.commands.run('mt.mixdownAll');
  const { state, length } = app.active as AudioDocument;
  const [end] = state.channels[0].toArray(length - 1, length);
  expect(length).toBeGreaterThan(3 * second);
  expect(Math.abs(end)).toBeLessThan(0.001);
  app.activate(session);
  const next = createClip({ ...session.state.clips[0], id: 'c', start: 2.5 * second });
  session.apply('Add', { ...session.state, clips: [...session.state.clips, next] }, { clips: ['a', 'b'] });
  await app.commands.run('clip.merge');
  expect(session.clipSelection).toMatchObject([{ start: 0, length: 2.5 * second }]);
});

test('exports the audio and markers of a range, with margins for resampling', async () => {
  const { app, session } = await open();
  const trio = createMarker({ start: 1.875 * second, name: 'Trio' });
  session.apply('Mark', { ...session.state, markers: [trio] });
  session.setSelection(1.75 * second, 2 * second);
  app.prefs.set('markersInMixdowns', true);
  const saveDocument = vi.fn(async (..._: unknown[]) => true);
  app.files = { ...app.files!, saveDocument };
  await app.commands.run('export.mixdownTime');
  const [document, options] = saveDocument.mock.calls[0] as [AudioDocument, object];
  expect(options).toEqual({ copy: true, range: { start: 0.75 * second, end: second } });
  expect(document.length).toBe(1.5 * second);
  expect(document.state.markers).toMatchObject([{ start: 0.875 * second, name: 'Trio' }]);
  const levels = [0.5, 1.25].map((at) => document.state.channels[0].toArray(at * second, at * second + 1)[0]);
  expect(levels).toEqual([0.5, 0]);
});

test('rejects merging of offline clips, and asks before it mixes them down as silence', async () => {
  const { app, session } = await open();
  const offline = session.addSource({ name: 'Lost', channels: [], offline: true });
  session.changeClips('Lose', ['b'], { sourceId: offline, name: 'Lost' });
  const before = session.state;
  await app.commands.run('clip.merge');
  expect(session.state).toBe(before);
  for (const [answer, documents] of [
    ['Cancel', 1],
    ['Continue', 2],
  ] as const) {
    const mixing = app.commands.run('mt.mixdownAll');
    await expect.element(page.getByText('1 clip will be silent')).toHaveTextContent('"Lost"');
    await page.getByRole('button', { name: answer }).click();
    await mixing;
    expect(app.documents).toHaveLength(documents);
  }
  // The audio of an emptied file is not missing.
  app.activate(session);
  const emptied = session.addSource({ name: 'Emptied', channels: [SampleChannel.empty()] });
  session.changeClips('Empty', ['b'], { sourceId: emptied });
  await app.commands.run('mt.mixdownAll');
  expect(app.documents).toHaveLength(3);
});

test('reports that there is nothing to hear, instead of rendering inaudible clips', async () => {
  const { app, session } = await open();
  const { state, track: bus } = addTrack(session.state, { type: 'bus' });
  const trackId = session.selectedTrack!;
  const silent = [
    updateTrack(state, trackId, { mute: true }),
    updateTrack(updateTrack(state, trackId, { output: bus.id }), bus.id, { mute: true }),
    updateTrack(state, state.tracks[1].id, { solo: true }),
    { ...state, clips: state.clips.map((clip) => ({ ...clip, mute: true })) },
  ];
  for (const state of silent) {
    session.apply('Silence', state, { clips: ['a', 'b'] });
    await app.commands.run('mt.bounceClips');
    expect(session.state).toBe(state);
    await expect.element(page.getByText(/nothing to hear/).last()).toBeVisible();
  }
  expect(app.documents).toHaveLength(1);
  session.apply('Mute', silent[0]);
  session.selectTrack(trackId);
  await app.commands.run('mt.bounceTrack');
  expect(app.documents).toHaveLength(2);
});

test('keeps clips that are edited while they are being merged', async () => {
  const { app, session } = await open();
  const merging = app.commands.run('clip.merge');
  session.changeClips('Move', ['b'], { start: 5 * second });
  await merging;
  expect(session.state.clips.map(({ start }) => start)).toEqual([0, 5 * second]);
});

test.each(['balance', 'equalPower'] as const)(
  'a bounce sounds the same with the pan law "%s"',
  async (panLaw) => {
    const { app, session, mixdown } = await open();
    app.prefs.set('panLaw', panLaw);
    session.apply('Master', { ...session.state, master: { ...session.state.master, volume: -6 } });
    const before = await mixdown();
    await app.commands.run('mt.bounceClips');
    const [, bounced] = session.state.tracks;
    expect(bounced).toMatchObject({ name: 'Clip Bounce', id: session.selectedTrack });
    session.apply('Solo', updateTrack(session.state, bounced.id, { solo: true }));
    const after = await mixdown();
    after.forEach((level, index) => expect(level).toBeCloseTo(before[index], 4));
  },
);

test('a bounced bus contains only the signals of its sends', async () => {
  const { app, session, mixdown } = await open();
  const { state, track: room } = addTrack(session.state, { type: 'bus', name: 'Room' });
  const send = { target: room.id, level: -6 };
  session.apply('Send', setTrackSend(state, session.selectedTrack!, 0, send));
  expect((await mixdown())[0]).toBeCloseTo(0.75, 2);
  session.selectTrack(room.id);
  await app.commands.run('mt.bounceTrack');
  session.apply('Solo', updateTrack(session.state, session.selectedTrack!, { solo: true }));
  expect((await mixdown())[0]).toBeCloseTo(0.25, 2);
});

test('ignores a second bounce command while the first one is running', async () => {
  const { app, session } = await open();
  await Promise.all([app.commands.run('mt.bounceTrack'), app.commands.run('mt.bounceTrack')]);
  expect(session.state.tracks.filter(({ name }) => name.includes('Bounce'))).toHaveLength(1);
});
