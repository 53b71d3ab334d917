import { expect, test } from 'vitest';
import { createMarker } from '../core/documents/markers';
import { createRackSlot } from '../effects/rack/rack';
import { surroundDefaults } from '../engine/mix/surround';
import { assignAssistantType } from './assistant/clips';
import { SessionDocument } from './document';
import { serializeSession } from './format';
import { metronomeBar } from './metronome';
import { parseSession } from './parse-session';
import { createClip, createTrack, createTrackSend, type SessionState } from './records';
import { addVideoSource, createVideoClip, setVideoClip } from './video';

/** The text of a stored session with a clip and a video, after a change of its content. */
function storedWith(change: (stored: ReturnType<typeof JSON.parse>) => void): string {
  const session = new SessionDocument();
  const sourceId = session.addSource({ name: 'Voice', channels: [] });
  const clip = createClip({ trackId: session.state.tracks[0].id, sourceId, length: 100 });
  const video = createVideoClip({ sourceId: addVideoSource(session, { name: 'Scene.mp4' }), length: 100 });
  session.history.amend(setVideoClip({ ...session.state, clips: [clip] }, video));
  const stored = JSON.parse(serializeSession(session).text);
  change(stored);
  return JSON.stringify(stored);
}

test('restores all settings of a stored session', () => {
  const fx = [createRackSlot('hardLimiter')];
  const bus = createTrack({ type: 'bus', channels: 6, surround: { ...surroundDefaults, angle: 30 } });
  const track = createTrack({
    name: 'Ünï <b>',
    color: '#ABCDEF',
    channels: 1,
    volume: -95.9,
    pan: 12.5,
    ...{ mute: true, solo: true, arm: true, monitor: true, fxPower: false, invert: true },
    ...{ input: 'Mic 1', output: bus.id, fx: [null, ...fx], fxIn: -3.3, fxOut: 15, fxMix: 0.33 },
    mode: 'touch',
    automation: { volume: [{ t: 5, v: 15 }], pan: [{ t: 3, v: -100 }] },
    ...{ showAutomation: true, autoParam: 'pan', height: 2000, minimized: true, hidden: true },
    sends: [createTrackSend({ target: bus.id, level: -96, pan: 3, pre: true, on: false })],
    eq: { on: true, values: { gain: -3 } },
  });
  const session = new SessionDocument();
  const sourceId = session.addSource({ name: 'Voice', channels: [] });
  const common = { trackId: track.id, sourceId, length: 1000 };
  const clip = createClip({
    ...common,
    ...{ start: 7, offset: 3, gain: -47.9, color: '#123456', groupId: 'g1', z: -5, fx },
    ...{ mute: true, locked: true, loop: true, crossfade: 'asymmetric' },
    fadeIn: {
      ...{ length: 5, curve: -1, cut: [3, 0], beyond: 8 },
      kept: { heard: { from: -3, to: 5, curve: 2, over: 0 }, instead: null },
    },
    fadeOut: { length: 9, curve: 2, xf: false },
    volumeEnv: [
      {
        t: 0,
        v: -9,
        on: [
          { t: -50, v: -96 },
          { t: 20, v: 3 },
        ],
      },
    ],
    panEnv: [{ t: 1000, v: 100 }],
    stretch: { mode: 'rendered', ratio: 1.234567, semitones: -24, formants: true, sourceId },
  });
  const span = { offset: 1, length: 2, target: 3, xfade: 576 };
  const settings = { edit: 0.1, balance: 0.9, maxJump: 5, bpm: null, segments: [[0, 5] as const] };
  const remixed = createClip({ ...common, remix: { sourceId, ...span, ...settings } });
  const markers = [createMarker({ name: 'Notes', start: 5, duration: 7, description: 'Long. '.repeat(500) })];
  const beat = { tempo: 93.7, beatsPerBar: 7, metronome: true, metronomeSound: 'beep' };
  const visibilityPresets = { 3: { hidden: [track.id] } };
  const whole: SessionState = {
    ...session.state,
    ...{ ...beat, bitDepth: 24, autoCrossfade: false, markers, visibilityPresets },
    tracks: [track, bus],
    clips: [clip, remixed],
  };
  const state = assignAssistantType(whole, [remixed.id], 'dialogue');
  session.history.amend(state);
  expect(parseSession(serializeSession(session).text).state).toEqual(state);
});

test.each(['../../Private/diary.wav', '/Private/diary.wav', 'C:\\diary.wav', 'a\\..\\diary.wav'])(
  'rejects %s as the path of media',
  (file) => {
    const { state, sources, video } = parseSession(
      storedWith((stored) => {
        stored.sources[0].file = file;
        stored.video.file = file;
      }),
    );
    expect([sources, state.clips]).toEqual([[], []]);
    expect(video?.file).toBeUndefined();
  },
);

test('replaces invalid properties of a stored video', () => {
  const { video } = parseSession(
    storedWith(({ video }) => Object.assign(video, { name: 5, mime: {}, fps: 'fast', path: ['a'] })),
  );
  expect(video).toMatchObject({ name: 'Video', mime: '', fps: 0, file: 'Untitled Session_Media/Scene.mp4' });
  expect(video!.path).toBeUndefined();
});

test('limits the stored tempo and meter to valid values', () => {
  const { state } = parseSession(
    storedWith(({ session }) =>
      Object.assign(session, { tempo: 1e-6, beatsPerBar: 3.5, sampleRate: 44_100.4 }),
    ),
  );
  expect([state.tempo, state.beatsPerBar, state.sampleRate]).toEqual([20, 4, 44_100]);
  expect(metronomeBar(state)[0].length).toBe(4 * 3 * 44_100);
});

test('keeps both of two stored clips with the same id', () => {
  const { state } = parseSession(
    storedWith(({ session: { clips } }) => clips.push({ ...clips[0], start: 50 })),
  );
  expect(new Set(state.clips.map(({ id }) => id)).size).toBe(2);
});
