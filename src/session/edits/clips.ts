import { audioTracks } from '../queries';
import { type Clip, newId, type SessionState } from '../records';
import { withChanges } from './with-changes';

export function addClips(state: SessionState, clips: readonly Clip[]): SessionState {
  return withChanges(state, { clips: [...state.clips, ...clips] });
}

export function removeClips(state: SessionState, ids: Iterable<string>): SessionState {
  const listed = new Set(ids);
  return withChanges(state, { clips: state.clips.filter(({ id }) => !listed.has(id)) });
}

/** Changes clips. */
export function updateClips(
  state: SessionState,
  ids: Iterable<string>,
  change: Partial<Clip> | ((clip: Clip) => Partial<Clip>),
): SessionState {
  return replaceClips(state, ids, (clip) =>
    withChanges(clip, typeof change === 'function' ? change(clip) : change),
  );
}

/** Puts other clips, or several for one, in the place of those listed. */
export function replaceClips(
  state: SessionState,
  ids: Iterable<string>,
  replace: (clip: Clip) => Clip | readonly Clip[],
): SessionState {
  const listed = new Set(ids);
  return withChanges(state, {
    clips: state.clips.flatMap((clip) => (listed.has(clip.id) ? replace(clip) : clip)),
  });
}

/**
 * Moves clips as a block, along the time and by rows of audio tracks, and puts them on top. The block stays within the
 * session; locked clips stay where they are. With `copy`, copies go there instead.
 */
export function moveClips(
  state: SessionState,
  ids: Iterable<string>,
  frames: number,
  rows = 0,
  { copy = false } = {},
): SessionState {
  const listed = new Set(ids);
  const moving = state.clips.filter(({ id, locked }) => listed.has(id) && !locked);
  if (moving.length === 0) return state;
  const tracks = audioTracks(state);
  const rowOf = new Map(tracks.map(({ id }, row) => [id, row]));
  const movingRows = moving.map(({ trackId }) => rowOf.get(trackId) ?? 0);
  const by = Math.max(-Math.min(...moving.map(({ start }) => start)), Math.round(frames));
  const down = Math.min(
    tracks.length - 1 - Math.max(...movingRows),
    Math.max(-Math.min(...movingRows), rows),
  );
  if (by === 0 && down === 0 && !copy) return state;
  const z = levelOnTop(state);
  const moved = new Map(
    moving.map((clip, index) => {
      const trackId = tracks[movingRows[index] + down]?.id ?? clip.trackId;
      return [clip, { ...clip, start: clip.start + by, trackId, z }];
    }),
  );
  if (!copy) return { ...state, clips: state.clips.map((clip) => moved.get(clip) ?? clip) };
  return addClips(state, copyClips([...moved.values()]));
}

/** The clips under new ids. What was a group is a new one. */
export function copyClips(clips: readonly Clip[]): Clip[] {
  const groups = new Map<string, string>();
  return clips.map((clip) => {
    const { groupId } = clip;
    if (groupId && !groups.has(groupId)) groups.set(groupId, newId('g'));
    return { ...clip, id: newId('c'), groupId: groupId && groups.get(groupId)! };
  });
}

/** A level above all clips. */
export function levelOnTop({ clips }: SessionState): number {
  return clips.reduce((top, { z }) => Math.max(top, z), 0) + 1;
}
