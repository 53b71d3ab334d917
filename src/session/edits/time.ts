import { adjustMarkersForDelete } from '../../core/documents/markers';
import { clipEnd, trackClips } from '../queries';
import type { Clip, SessionState, Track } from '../records';
import { deleteFromVideo } from '../video';
import { removeClips, replaceClips, updateClips } from './clips';
import { cutClips, preserveFades } from './cut-clips';
import { deleteFromEnvelope } from './envelopes';
import { type SourceLengths, splitClip } from './trim';
import { withChanges } from './with-changes';

/** The clips that an edit of time applies to. Default: all. */
export interface TimeScope {
  ids?: Iterable<string>;
  trackIds?: Iterable<string>;
  sourceLength?: SourceLengths;
}

/** Cuts the time between two frames out of clips. Nothing moves. */
export function cutTimeFromClips(
  state: SessionState,
  start: number,
  end: number,
  { ids, trackIds, sourceLength }: TimeScope = {},
): SessionState {
  const [from, to] = [Math.round(start), Math.round(end)];
  if (to <= from) return state;
  const tracks = trackIds && new Set(trackIds);
  return cutClips(state, ids ?? null, (clip) => {
    if (clip.start >= to || clipEnd(clip) <= from || (tracks && !tracks.has(clip.trackId))) return [clip];
    const left = splitClip(clip, from)?.[0];
    const right = splitClip(clip, to, sourceLength)?.[1];
    if (!right) return left ? [left] : [];
    return left ? [left, right] : [{ ...right, id: clip.id }];
  });
}

/**
 * Deletes the time between two frames and closes the gap, in the clips and the automation of tracks. Without a scope,
 * the master, the markers and the video are shortened, too. With listed clips, the automation of a track stays as it is
 * if other unmuted clips follow there.
 */
export function rippleDeleteTime(
  state: SessionState,
  start: number,
  end: number,
  { ids, trackIds, sourceLength }: TimeScope = {},
): SessionState {
  const [from, to] = [Math.round(start), Math.round(end)];
  if (to <= from) return state;
  const listed = ids && new Set(ids);
  const tracks = trackIds && new Set(trackIds);
  const cut = cutTimeFromClips(state, from, to, { ids: listed, trackIds: tracks, sourceLength });
  /** If only some clips move, the right pieces of split ones have to move, too. */
  const existing = listed && new Set(state.clips.map(({ id }) => id));
  const follows = ({ id, trackId }: Clip) =>
    (!listed || listed.has(id) || !existing!.has(id)) && (!tracks || tracks.has(trackId));
  const closed = replaceClips(cut, null, (clip) =>
    clip.start >= to && follows(clip) ? { ...clip, start: clip.start - (to - from) } : clip,
  );
  const deleteFrom = (track: Track) => deleteFromAutomation(track, from, to);
  const deleteFromTracks = (isMoved: (id: string) => boolean) =>
    state.tracks.map((track) => (isMoved(track.id) ? deleteFrom(track) : track));
  if (listed) {
    const later = state.clips.filter((clip) => clipEnd(clip) > from);
    const moving = new Set(later.filter(({ id }) => listed.has(id)).map(({ trackId }) => trackId));
    for (const { id, trackId, mute } of later) if (!listed.has(id) && !mute) moving.delete(trackId);
    return withChanges(closed, { tracks: deleteFromTracks((id) => moving.has(id)) });
  }
  const kept = preserveFades(cut, closed, tracks ?? state.tracks.map(({ id }) => id));
  const cleared = withChanges(kept, { tracks: deleteFromTracks((id) => !tracks || tracks.has(id)) });
  if (tracks) return cleared;
  return deleteFromVideo(
    withChanges(cleared, {
      master: deleteFrom(state.master),
      markers: adjustMarkersForDelete(state.markers, from, to),
    }),
    from,
    to,
  );
}

function deleteFromAutomation(track: Track, from: number, to: number): Track {
  const { volume, pan } = track.automation;
  return withChanges(track, {
    automation: withChanges(track.automation, {
      volume: deleteFromEnvelope(volume, 'volume', from, to),
      pan: deleteFromEnvelope(pan, 'pan', from, to),
    }),
  });
}

/**
 * Removes clips and moves later ones on their tracks to the left by the time that becomes free. Clips that crossfaded
 * with a removed one then crossfade with the previous one. The automation moves with them, unless a clip that stays
 * needs it.
 */
export function rippleDeleteClips(state: SessionState, ids: Iterable<string>): SessionState {
  const listed = new Set(ids);
  const removed = state.clips.filter(({ id }) => listed.has(id)).sort((a, b) => b.start - a.start);
  const starts = new Map<string, number>();
  const startOf = (clip: Clip) => starts.get(clip.id) ?? clip.start;
  const tracks = new Map(state.tracks.map((track) => [track.id, track]));
  for (const { trackId, start, length } of removed) {
    const rest = trackClips(state, trackId).filter(({ id }) => !listed.has(id));
    const moves = (clip: Clip) => !clip.locked && startOf(clip) >= start;
    const later = rest.filter(moves);
    const next = later.reduce((first, clip) => Math.min(first, startOf(clip)), Number.POSITIVE_INFINITY);
    const by = Math.min(length, next - start);
    if (later.length === 0 || by === 0) continue;
    for (const clip of later) starts.set(clip.id, startOf(clip) - by);
    const track = tracks.get(trackId);
    const isNeeded = rest.some((clip) => !moves(clip) && (clip.start >= start || clipEnd(clip) > next));
    if (track && !isNeeded) tracks.set(trackId, deleteFromAutomation(track, next - by, next));
  }
  const moved = updateClips(removeClips(state, listed), starts.keys(), (clip) => ({ start: startOf(clip) }));
  return withChanges(moved, { tracks: [...tracks.values()] });
}

/** The gap between clips around a frame of a track. Null: within a clip or after the last one. */
export function gapAt(
  state: SessionState,
  trackId: string,
  frame: number,
): [start: number, end: number] | null {
  const clips = trackClips(state, trackId);
  if (clips.some((clip) => clip.start <= frame && clipEnd(clip) > frame)) return null;
  const next = clips.find(({ start }) => start > frame);
  if (!next) return null;
  const before = clips.filter(({ start }) => start <= frame);
  return [before.reduce((end, clip) => Math.max(end, clipEnd(clip)), 0), next.start];
}

/** Deletes a gap and moves later clips of the track to the left. */
export function closeGap(state: SessionState, trackId: string, frame: number): SessionState {
  const gap = gapAt(state, trackId, frame);
  return gap ? rippleDeleteTime(state, ...gap, { trackIds: [trackId] }) : state;
}
