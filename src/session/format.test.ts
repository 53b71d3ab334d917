import { expect, test } from 'vitest';
import { SessionDocument } from './document';
import { parseSession, serializeSession } from './format';
import { metronomeBar } from './metronome';
import { createClip } from './records';
import { addVideoSource, createVideoClip, setVideoClip } from './video';

/** The text of a session with a clip and a video, after a change of what it says. */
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

test.each(['../../Private/diary.wav', '/Private/diary.wav', 'C:\\diary.wav', 'a\\..\\diary.wav'])(
  'a session cannot have %s read as its sound or its picture',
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

test('what a video is said to be is of the kinds that the program works with', () => {
  const { video } = parseSession(
    storedWith(({ video }) => Object.assign(video, { name: 5, mime: {}, fps: 'fast', path: ['a'] })),
  );
  expect(video).toMatchObject({ name: 'Video', mime: '', fps: 0, file: 'Untitled Session_Media/Scene.mp4' });
  expect(video!.path).toBeUndefined();
});

test('the beat of a stored session is one that the metronome can play', () => {
  const { state } = parseSession(
    storedWith(({ session }) =>
      Object.assign(session, { tempo: 1e-6, beatsPerBar: 3.5, sampleRate: 44_100.4 }),
    ),
  );
  expect([state.tempo, state.beatsPerBar, state.sampleRate]).toEqual([20, 4, 44_100]);
  expect(metronomeBar(state)[0].length).toBe(4 * 3 * 44_100);
});

test('two stored clips that have one id are both there', () => {
  const { state } = parseSession(
    storedWith(({ session: { clips } }) => clips.push({ ...clips[0], start: 50 })),
  );
  expect(new Set(state.clips.map(({ id }) => id)).size).toBe(2);
});
