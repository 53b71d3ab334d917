import { audioTracks } from '../queries';
import { type Clip, type ClipFade, newId, type SessionState } from '../records';

/** Changes clips. */
export function updateClips(
  state: SessionState,
  ids: Iterable<string>,
  change: Partial<Clip> | ((clip: Clip) => Partial<Clip>),
): SessionState {
  const listed = new Set(ids);
  if (!state.clips.some(({ id }) => listed.has(id))) return state;
  const clips = state.clips.map((clip) =>
    listed.has(clip.id) ? { ...clip, ...(typeof change === 'function' ? change(clip) : change) } : clip,
  );
  return { ...state, clips };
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
  const z = topLevel(state) + 1;
  const moved = new Map(
    moving.map((clip, index) => {
      const trackId = tracks[movingRows[index] + down]?.id ?? clip.trackId;
      return [clip, { ...clip, start: clip.start + by, trackId, z }];
    }),
  );
  if (!copy) return { ...state, clips: state.clips.map((clip) => moved.get(clip) ?? clip) };
  const groups = new Map<string, string>();
  const copies = [...moved.values()].map((clip) => {
    const { groupId } = clip;
    if (groupId && !groups.has(groupId)) groups.set(groupId, newId('g'));
    return { ...clip, id: newId('c'), groupId: groupId && groups.get(groupId)! };
  });
  return { ...state, clips: [...state.clips, ...copies] };
}

/** The level of the highest clip, or the ground. */
function topLevel({ clips }: SessionState): number {
  return clips.reduce((top, { z }) => Math.max(top, z), 0);
}

/** Shortens the clips that play more of a source than is left of it. Loops go on. */
export function fitClipsToSource(state: SessionState, sourceId: string, length: number): SessionState {
  const tooLong = (clip: Clip) =>
    clip.sourceId === sourceId && !clip.loop && clip.offset + clip.length > length;
  const ids = state.clips.filter(tooLong).map(({ id }) => id);
  return updateClips(state, ids, (clip) => {
    const offset = Math.min(clip.offset, Math.max(0, length - 1));
    const left = Math.max(1, Math.min(clip.length, length - offset));
    const shorten = (fade: ClipFade) => ({ ...fade, length: Math.min(fade.length, left) });
    return { offset, length: left, fadeIn: shorten(clip.fadeIn), fadeOut: shorten(clip.fadeOut) };
  });
}
