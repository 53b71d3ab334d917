import { expect, test } from 'vitest';
import { SessionDocument } from './document';
import { videoClipFromFile } from './parse-session';
import {
  addVideoSource,
  createVideoClip,
  deleteFromVideo,
  moveVideoClip,
  sessionVideoEntry,
  setVideoClip,
  trimVideoClip,
  updateVideoClip,
  videoFileExtension,
  videoTimeAt,
} from './video';

/** From 1000 to 3000, with 500 frames of its media before it. */
const clip = createVideoClip({ sourceId: 'vsrc', start: 1000, offset: 500, length: 2000 });
const { state: empty } = new SessionDocument();
const state = setVideoClip(empty, clip);

test.each([
  ['in', 1200, { start: 1200, offset: 700, length: 1800 }],
  ['in', 100, { start: 500, offset: 0, length: 2500 }],
  ['in', 9000, { start: 2999, offset: 2499, length: 1 }],
  ['out', 2500, { length: 1500 }],
  ['out', 9000, { length: 3500 }],
  ['out', 0, { length: 1 }],
] as const)('trims the %s edge to %d, limited to the media', (edge, frame, place) => {
  expect(trimVideoClip(state, edge, frame, 4000).video).toEqual({ ...clip, ...place });
});

test('returns the same state if nothing changes, such as for a locked clip', () => {
  expect(moveVideoClip(state, -5000).video!.start).toBe(0);
  const locked = updateVideoClip(state, { locked: true });
  for (const [before, after] of [
    [state, moveVideoClip(state, 0.4)],
    [state, trimVideoClip(state, 'in', 1000)],
    [locked, moveVideoClip(locked, 100)],
    [locked, trimVideoClip(locked, 'out', 2000)],
    [empty, moveVideoClip(empty, 100)],
    [empty, setVideoClip(empty, null)],
  ]) {
    expect(after).toBe(before);
  }
});

test('converts frames to positions in the media', () => {
  const times = [999, 1000, 2999, 3000].map((frame) => videoTimeAt(clip, frame, 1000));
  expect(times).toEqual([null, 0.5, 2.499, null]);
});

test('keeps the video in sync when time is deleted', () => {
  let shown = state;
  /** The media time of each frame of the session. */
  const expected = Array.from({ length: 4000 }, (_, frame) => videoTimeAt(clip, frame, 1000));
  for (const [from, to] of [
    [1500, 1600],
    [1400, 1450],
    [1300, 1700],
    [200, 700],
    [400, 600],
    [1100, 1300],
    [0, 50],
  ]) {
    // biome-ignore format: a line
    shown = deleteFromVideo(shown, from, to);
    expected.splice(from, to - from);
    const times = expected.map((_, frame) => videoTimeAt(shown.video, frame, 1000));
    expect(times, `${from}-${to}`).toEqual(expected);
  }
  const trimmed = trimVideoClip(shown, 'in', 400);
  expect(videoTimeAt(trimmed.video, 500, 1000)).toBe(expected[500]);
  expect(deleteFromVideo(shown, 0, 4000).video).toBeUndefined();
  expect(deleteFromVideo(updateVideoClip(shown, { locked: true }), 0, 100).video!.start).toBe(
    shown.video!.start,
  );
});

test('stores the video with a known video extension', () => {
  const session = new SessionDocument();
  const blob = new Blob(['x'], { type: 'text/html' });
  const sourceId = addVideoSource(session, { name: 'page.html', blob, duration: Number.POSITIVE_INFINITY });
  const cuts = [{ at: 700, frames: 50 }];
  session.apply('Insert', setVideoClip(session.state, createVideoClip({ ...clip, sourceId, cuts })));
  const stored = sessionVideoEntry(session, { folder: 'Song_Media', taken: new Set(['page.mp4']) })!;
  expect(stored.media).toEqual({ id: sourceId, file: 'Song_Media/page 2.mp4', blob });
  expect(stored.entry).toMatchObject({ id: sourceId, duration: 0, file: 'Song_Media/page 2.mp4' });
  expect(videoClipFromFile(session.state.video, stored.entry)).toEqual(session.state.video);
  expect(videoClipFromFile(session.state.video, { ...stored.entry, id: 'other' })).toBeNull();
  expect(videoFileExtension({ name: 'Take.MOV', mime: '' })).toBe('mov');
  expect(videoFileExtension({ name: 'take', mime: 'video/webm;codecs=vp9' })).toBe('webm');
});
