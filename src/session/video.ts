import { newId } from '../core/documents/new-id';
import { fileExtension } from '../core/file-names';
import { memoize } from '../core/memoize';
import { isRecord } from '../core/setting-validators';
import type { SessionDocument } from './document';
import { withChanges } from './edits/with-changes';
import { sanitizeMediaName, takeMediaName } from './media-names';
import { clipEnd } from './queries';
import { readVideoClip } from './read-records';
import type { ClipEdge, SessionState, VideoClip } from './records';

/** What a video file shows. Sizes, lengths and rates that are not known are 0. */
export interface VideoInfo {
  /** Null while the media cannot be found. */
  readonly blob: Blob | null;
  readonly name: string;
  readonly mime: string;
  readonly width: number;
  readonly height: number;
  /** In seconds. */
  readonly duration: number;
  /** In frames a second. */
  readonly fps: number;
  /** Of the stored file. */
  readonly path: string | null;
}

export interface VideoSource extends VideoInfo {
  readonly id: string;
  readonly offline: boolean;
}

/** The videos that any step of a session shows. Like its sounds, they are no part of the steps. */
export const videoSources = memoize((_: SessionDocument) => new Map<string, VideoSource>());

/** Takes a video in and gives its id. */
export function addVideoSource(session: SessionDocument, given: Partial<VideoSource>): string {
  const id = given.id ?? newId('vsrc');
  const { blob = null, name = 'Video', width = 0, height = 0, duration = 0, fps = 0, path = null } = given;
  const mime = given.mime || blob?.type || '';
  const offline = given.offline || !blob;
  videoSources(session).set(id, { id, name, blob, mime, width, height, duration, fps, path, offline });
  return id;
}

export function findOrAddVideoSource(session: SessionDocument, info: VideoInfo): string {
  const known = [...videoSources(session).values()].find(({ blob }) => blob && blob === info.blob);
  return known?.id ?? addVideoSource(session, info);
}

/** The source behind the state's video clip. */
export function activeVideoSource(
  session: SessionDocument,
  state: SessionState = session.state,
): VideoSource | null {
  return (state.video && videoSources(session).get(state.video.sourceId)) ?? null;
}

export function createVideoClip(given: Partial<VideoClip> & Pick<VideoClip, 'sourceId'>): VideoClip {
  return {
    locked: false,
    ...given,
    id: given.id ?? newId('v'),
    name: given.name || 'Video',
    start: Math.max(0, Math.round(given.start ?? 0)),
    offset: Math.max(0, Math.round(given.offset ?? 0)),
    length: Math.max(1, Math.round(given.length ?? 1)),
  };
}

/** Puts a clip in place of the session's video, or takes it away. */
export function setVideoClip(state: SessionState, clip: VideoClip | null): SessionState {
  if (clip) return { ...state, video: createVideoClip(clip) };
  if (!state.video) return state;
  const { video: _, ...rest } = state;
  return rest;
}

export function updateVideoClip(
  state: SessionState,
  change: Partial<VideoClip> | ((clip: VideoClip) => Partial<VideoClip>),
): SessionState {
  const { video } = state;
  if (!video) return state;
  const next = createVideoClip({ ...video, ...(typeof change === 'function' ? change(video) : change) });
  return withChanges(state, { video: withChanges(video, next) });
}

/** Moves the picture along the time, unless it is locked. */
export function moveVideoClip(state: SessionState, frames: number): SessionState {
  return state.video?.locked
    ? state
    : updateVideoClip(state, ({ start }) => ({ start: Math.max(0, Math.round(start + frames)) }));
}

/**
 * Takes the frames from `from` up to `to` out of the picture and moves up what comes later, as it happens to all sound: both
 * stay in time. A locked picture stays as it is.
 */
export function deleteFromVideo(state: SessionState, from: number, to: number): SessionState {
  const { video } = state;
  if (!video || video.locked || clipEnd(video) <= from) return state;
  const { start, length, cuts = [] } = video;
  const end = clipEnd(video);
  if (start >= to) return updateVideoClip(state, { start: start - (to - from) });
  if (end <= to)
    return start < from ? updateVideoClip(state, { length: from - start }) : setVideoClip(state, null);
  const next = videoFrameAt(video, to);
  if (start >= from)
    return updateVideoClip(state, { start: from, length: end - to, ...beginningAt(video, next) });
  const at = videoFrameAt(video, from);
  const others = cuts.filter((cut) => cut.at < at || cut.at >= next);
  return updateVideoClip(state, {
    length: length - (to - from),
    cuts: [...others, { at, frames: next - at }].sort((a, b) => a.at - b.at),
  });
}

function beginningAt({ cuts }: VideoClip, offset: number): Pick<VideoClip, 'offset' | 'cuts'> {
  return { offset, cuts: cuts?.filter(({ at }) => at > offset) };
}

/** Moves an edge of the picture, which stays where it is in time, unless it is locked. */
export function trimVideoClip(
  state: SessionState,
  edge: ClipEdge,
  frame: number,
  mediaLength = Number.POSITIVE_INFINITY,
): SessionState {
  if (state.video?.locked) return state;
  return updateVideoClip(state, (clip) => {
    const { start, offset, length, cuts = [] } = clip;
    const wanted = Math.round(frame);
    if (edge === 'in') {
      const earliest = Math.max(0, start - offset);
      const by = Math.min(start + length - 1, Math.max(earliest, wanted)) - start;
      const first = by > 0 ? videoFrameAt(clip, start + by) : offset + by;
      return { start: start + by, length: length - by, ...beginningAt(clip, first) };
    }
    const left = cuts.reduce((rest, { frames }) => rest - frames, mediaLength - offset);
    const latest = start + Math.max(1, left);
    return { length: Math.max(start + 1, Math.min(latest, wanted)) - start };
  });
}

/** The media's time at a session frame, in seconds. Null where there is no picture. */
export function videoTimeAt(clip: VideoClip | undefined, frame: number, rate: number): number | null {
  if (!clip || frame < clip.start || frame >= clipEnd(clip)) return null;
  return videoFrameAt(clip, frame) / rate;
}

/** The frame of the media that a clip shows at one of the session, both at the session's rate. */
export function videoFrameAt({ start, offset, cuts = [] }: VideoClip, frame: number): number {
  return cuts.reduce(
    (shown, { at, frames }) => (shown >= at ? shown + frames : shown),
    offset + frame - start,
  );
}

/** In frames of the session, without an end where the length is not known. */
export function videoMediaFrames({ duration }: Pick<VideoInfo, 'duration'>, rate: number): number {
  return Number.isFinite(duration) && duration > 0 ? Math.round(duration * rate) : Number.POSITIVE_INFINITY;
}

const extensionsByType = new Map([
  ['video/mp4', 'mp4'],
  ['video/webm', 'webm'],
  ['video/quicktime', 'mov'],
  ['video/x-matroska', 'mkv'],
  ['video/x-m4v', 'm4v'],
]);

/** The extension of a video's file. What else its name may end in is never written. */
export function videoFileExtension({ name, mime }: Pick<VideoInfo, 'name' | 'mime'>): string {
  const own = fileExtension(name);
  const known = [...extensionsByType.values()];
  return known.includes(own) ? own : (extensionsByType.get(mime.split(';')[0].toLowerCase()) ?? 'mp4');
}

/** What a session file says of its video. It is at a place of its own, or among the session's media. */
export interface VideoEntry extends Omit<VideoInfo, 'blob' | 'path'> {
  readonly id: string;
  readonly path?: string;
  readonly file?: string;
}

export interface VideoMedia {
  readonly id: string;
  readonly file: string;
  readonly blob: Blob | null;
}

interface EntryOptions {
  readonly folder: string;
  /** Among the session's media, also when it has a place of its own. */
  readonly embed?: boolean;
  /** Names in the folder, in lower case. */
  readonly taken?: Set<string>;
}

export function sessionVideoEntry(
  session: SessionDocument,
  { folder, embed = false, taken = new Set() }: EntryOptions,
): { entry: VideoEntry; media: VideoMedia | null } | null {
  const source = activeVideoSource(session);
  if (!source) return null;
  const { id, name, mime, width, height, duration, fps, path, blob } = source;
  const facts = { id, name, mime, width, height, duration: Number.isFinite(duration) ? duration : 0, fps };
  if (path && !embed) return { entry: { ...facts, path }, media: null };
  const fileName = takeMediaName(sanitizeMediaName(name || 'Video'), videoFileExtension(source), taken);
  const file = `${folder}/${fileName}`;
  return { entry: { ...facts, file }, media: { id, file, blob } };
}

/** The stored clip, where its video is in the file, too. */
export function videoClipFromFile(stored: unknown, entry: unknown): VideoClip | null {
  const clip = readVideoClip(stored);
  return clip && isRecord(entry) && entry.id === clip.sourceId ? createVideoClip(clip) : null;
}
