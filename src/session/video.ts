import { newId } from '../core/documents/new-id';
import { fileExtension } from '../core/file-names';
import { memoize } from '../core/memoize';
import type { SessionDocument } from './document';
import { withChanges } from './edits/with-changes';
import { reserveMediaName, sanitizeMediaName } from './media-names';
import { clipEnd } from './queries';
import type { ClipEdge, SessionState, VideoClip } from './records';

/** Properties of a video file. 0: unknown. */
export interface VideoInfo {
  /** Null: the media could not be found. */
  readonly blob: Blob | null;
  readonly name: string;
  readonly mime: string;
  readonly width: number;
  readonly height: number;
  /** In seconds. */
  readonly duration: number;
  /** In frames per second. */
  readonly fps: number;
  /** The path of the stored file. */
  readonly path: string | null;
}

export interface VideoSource extends VideoInfo {
  readonly id: string;
  readonly offline: boolean;
}

/**
 * The videos of a session by id, including those of other undo steps. Like audio sources, they are not part of its
 * state.
 */
export const videoSources = memoize((_: SessionDocument) => new Map<string, VideoSource>());

/** Adds a video and returns its id. */
export function addVideoSource(session: SessionDocument, given: Partial<VideoSource>): string {
  const id = given.id ?? newId('vsrc');
  const { blob = null, name = 'Video', width = 0, height = 0, duration = 0, fps = 0, path = null } = given;
  const mime = given.mime || blob?.type || '';
  const offline = given.offline || !blob;
  videoSources(session).set(id, { id, name, blob, mime, width, height, duration, fps, path, offline });
  return id;
}

export function findOrAddVideoSource(session: SessionDocument, info: VideoInfo): string {
  const existing = [...videoSources(session).values()].find(({ blob }) => blob && blob === info.blob);
  return existing?.id ?? addVideoSource(session, info);
}

/** The source of the video clip in a state. */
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

/** Replaces the video clip of a session. Null: removes it. */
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

/** Moves the video in time, unless it is locked. */
export function moveVideoClip(state: SessionState, frames: number): SessionState {
  return state.video?.locked
    ? state
    : updateVideoClip(state, ({ start }) => ({ start: Math.max(0, Math.round(start + frames)) }));
}

/**
 * Deletes the time from `from` to `to` from the video and closes the gap, so that it stays in sync with the audio. A
 * locked video is not changed.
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
    return updateVideoClip(state, { start: from, length: end - to, ...startingAt(video, next) });
  const at = videoFrameAt(video, from);
  const others = cuts.filter((cut) => cut.at < at || cut.at >= next);
  return updateVideoClip(state, {
    length: length - (to - from),
    cuts: [...others, { at, frames: next - at }].sort((a, b) => a.at - b.at),
  });
}

function startingAt({ cuts }: VideoClip, offset: number): Pick<VideoClip, 'offset' | 'cuts'> {
  return { offset, cuts: cuts?.filter(({ at }) => at > offset) };
}

/** Moves an edge of the video without moving its content, unless it is locked. */
export function trimVideoClip(
  state: SessionState,
  edge: ClipEdge,
  frame: number,
  mediaLength = Number.POSITIVE_INFINITY,
): SessionState {
  if (state.video?.locked) return state;
  return updateVideoClip(state, (clip) => {
    const { start, offset, length, cuts = [] } = clip;
    const newEdge = Math.round(frame);
    if (edge === 'in') {
      const earliest = Math.max(0, start - offset);
      const by = Math.min(start + length - 1, Math.max(earliest, newEdge)) - start;
      const first = by > 0 ? videoFrameAt(clip, start + by) : offset + by;
      return { start: start + by, length: length - by, ...startingAt(clip, first) };
    }
    const remaining = cuts.reduce((rest, { frames }) => rest - frames, mediaLength - offset);
    const latest = start + Math.max(1, remaining);
    return { length: Math.max(start + 1, Math.min(latest, newEdge)) - start };
  });
}

/** The position in the media at a frame of the session, in seconds. Null: no video there. */
export function videoTimeAt(clip: VideoClip | undefined, frame: number, rate: number): number | null {
  if (!clip || frame < clip.start || frame >= clipEnd(clip)) return null;
  return videoFrameAt(clip, frame) / rate;
}

/** The position in the media at a frame of the session, both in frames at the session's sample rate. */
export function videoFrameAt({ start, offset, cuts = [] }: VideoClip, frame: number): number {
  return cuts.reduce(
    (shown, { at, frames }) => (shown >= at ? shown + frames : shown),
    offset + frame - start,
  );
}

/** The length of a video in frames of the session. Infinity: unknown. */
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

/**
 * The extension for storing a video: that of its name if it is a known one, else the one of its MIME type. Others are
 * never written.
 */
export function videoFileExtension({ name, mime }: Pick<VideoInfo, 'name' | 'mime'>): string {
  const extension = fileExtension(name);
  const extensions = [...extensionsByType.values()];
  return extensions.includes(extension)
    ? extension
    : (extensionsByType.get(mime.split(';')[0].toLowerCase()) ?? 'mp4');
}

/** The entry of the video in a session file, with the `path` of a stored video or a `file` in the media folder. */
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
  /** Stores the video in the media folder, even if it has a path of its own. */
  readonly embed?: boolean;
  /** Names that are taken in the folder, normalized by `normalizeForSearch`. */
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
  const fileName = reserveMediaName(sanitizeMediaName(name || 'Video'), videoFileExtension(source), taken);
  const file = `${folder}/${fileName}`;
  return { entry: { ...facts, file }, media: { id, file, blob } };
}
