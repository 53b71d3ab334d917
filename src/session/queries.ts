import { memoize } from '../core/memoize';
import type { Clip, SessionState, Track } from './records';

export function clipEnd({ start, length }: Pick<Clip, 'start' | 'length'>): number {
  return start + length;
}

/** From the first start to the last end. */
export function clipsSpan(clips: readonly Clip[]): [start: number, end: number] {
  if (clips.length === 0) return [0, 0];
  return [Math.min(...clips.map(({ start }) => start)), Math.max(...clips.map(clipEnd))];
}

/** The length of the session: the end of its last clip or marker. */
export const sessionContentEnd = memoize(({ clips, markers }: SessionState) => {
  let end = 0;
  for (const clip of clips) end = Math.max(end, clipEnd(clip));
  for (const { start, duration } of markers) end = Math.max(end, start + duration);
  return end;
});

/** A track or the master. */
export function findTrack(state: SessionState, id: string | null | undefined): Track | null {
  return state.master.id === id ? state.master : (state.tracks.find((track) => track.id === id) ?? null);
}

export function findClip(state: SessionState, id: string | null | undefined): Clip | null {
  return state.clips.find((clip) => clip.id === id) ?? null;
}

/** The tracks and, last, the master. */
export function allTracks({ tracks, master }: SessionState): Track[] {
  return [...tracks, master];
}

export function audioTracks({ tracks }: Pick<SessionState, 'tracks'>): Track[] {
  return tracks.filter(({ type }) => type === 'audio');
}

/** The audio tracks that are not hidden. */
export function visibleAudioTracks(state: Pick<SessionState, 'tracks'>): Track[] {
  return audioTracks(state).filter(({ hidden }) => !hidden);
}

/** The clips on visible tracks. Commands that select many clips leave out hidden ones. */
export function clipsOnVisibleTracks({
  clips,
  tracks,
}: Pick<SessionState, 'clips' | 'tracks'>): readonly Clip[] {
  const hidden = new Set(tracks.filter((track) => track.hidden).map(({ id }) => id));
  return hidden.size > 0 ? clips.filter(({ trackId }) => !hidden.has(trackId)) : clips;
}

export function armedTracks(state: Pick<SessionState, 'tracks'>): Track[] {
  return audioTracks(state).filter(({ arm }) => arm);
}

const clipsByTrack = memoize((clips: readonly Clip[]) => {
  const lists = new Map<string, Clip[]>();
  for (const clip of clips) {
    const list = lists.get(clip.trackId);
    if (list) list.push(clip);
    else lists.set(clip.trackId, [clip]);
  }
  return new Map([...lists].map(([id, list]) => [id, reuseList(list)]));
});

/** The latest list of clips for each first clip. */
const listsByFirst = new WeakMap<Clip, readonly Clip[]>();

/**
 * The clips of a track, in the order of the session. Returns the same array until they change, so that values can be
 * memoized by it.
 */
export function clipsOnTrack({ clips }: Pick<SessionState, 'clips'>, trackId: string): readonly Clip[] {
  return clipsByTrack(clips).get(trackId) ?? noClips;
}

const noClips: readonly Clip[] = [];

function reuseList(list: readonly Clip[]): readonly Clip[] {
  const previous = listsByFirst.get(list[0]);
  if (previous?.length === list.length && previous.every((clip, index) => clip === list[index]))
    return previous;
  listsByFirst.set(list[0], list);
  return list;
}

const byStart = memoize((clips: readonly Clip[]): readonly Clip[] =>
  clips.toSorted((a, b) => a.start - b.start),
);

/** The clips of a track, sorted by start. */
export function trackClips(state: Pick<SessionState, 'clips'>, trackId: string): readonly Clip[] {
  return byStart(clipsOnTrack(state, trackId));
}

/** Adds all clips that share a group with one of the given ones. */
export function expandGroups({ clips }: Pick<SessionState, 'clips'>, ids: Iterable<string>): string[] {
  const expanded = new Set(ids);
  const groups = new Set<string>();
  for (const { id, groupId } of clips) if (groupId && expanded.has(id)) groups.add(groupId);
  if (groups.size > 0) {
    for (const { id, groupId } of clips) if (groupId && groups.has(groupId)) expanded.add(id);
  }
  return [...expanded];
}

export function clipsInRange(
  { clips }: Pick<SessionState, 'clips'>,
  start: number,
  end: number,
  trackIds?: Iterable<string>,
): Clip[] {
  const tracks = trackIds && new Set(trackIds);
  return clips.filter(
    (clip) => clip.start < end && clipEnd(clip) > start && (!tracks || tracks.has(clip.trackId)),
  );
}

/** With "start", the clips that start before the frame, else those that end after it. Sorted by start. */
export function clipsBeforeOrAfter(
  { clips }: Pick<SessionState, 'clips'>,
  frame: number,
  side: 'start' | 'end',
  trackId?: string,
): Clip[] {
  return clips
    .filter((clip) => (side === 'start' ? clip.start < frame : clipEnd(clip) > frame))
    .filter((clip) => !trackId || clip.trackId === trackId)
    .sort((a, b) => a.start - b.start);
}

const ranksOf = memoize(
  (clips: readonly Clip[]) => new Map(clips.map(({ id, z }, index) => [id, z * 1_000_000 + index])),
);

/** The rank of each clip in the stacking order: higher ones lie on top. */
export function clipStackOrder({ clips }: Pick<SessionState, 'clips'>): ReadonlyMap<string, number> {
  return ranksOf(clips);
}
