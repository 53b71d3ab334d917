import { newId } from '../../core/documents/new-id';
import { clamp } from '../../core/numbers';
import { visibleAudioTracks } from '../queries';
import type { Clip, SessionState } from '../records';
import { withChanges } from './with-changes';

export function addClips(state: SessionState, clips: readonly Clip[]): SessionState {
  return withChanges(state, { clips: [...state.clips, ...clips] });
}

export function removeClips(state: SessionState, ids: Iterable<string>): SessionState {
  const listed = new Set(ids);
  return withChanges(state, { clips: state.clips.filter(({ id }) => !listed.has(id)) });
}

export function updateClips(
  state: SessionState,
  ids: Iterable<string>,
  change: Partial<Clip> | ((clip: Clip) => Partial<Clip>),
): SessionState {
  return replaceClips(state, ids, (clip) =>
    withChanges(clip, typeof change === 'function' ? change(clip) : change),
  );
}

/** Replaces the listed clips, each by one or several. Null: replaces all. */
export function replaceClips(
  state: SessionState,
  ids: Iterable<string> | null,
  replace: (clip: Clip) => Clip | readonly Clip[],
): SessionState {
  const listed = ids && toSet(ids);
  const clips: Clip[] = [];
  for (const clip of state.clips) {
    const replacement = !listed || listed.has(clip.id) ? replace(clip) : clip;
    if (Array.isArray(replacement)) clips.push(...replacement);
    else clips.push(replacement as Clip);
  }
  return withChanges(state, { clips });
}

/**
 * Moves clips as a block, in time and across the visible audio tracks, and brings them to the front. The block stays
 * within the session. Locked clips are not moved, and clips on hidden tracks keep their track. With `copy`, copies are
 * placed there instead.
 */
export function moveClips(
  state: SessionState,
  ids: Iterable<string>,
  frames: number,
  rowsDown = 0,
  { copy = false } = {},
): SessionState {
  const listed = toSet(ids);
  const moving = state.clips.filter(({ id, locked }) => listed.has(id) && !locked);
  if (moving.length === 0) return state;
  const tracks = visibleAudioTracks(state);
  const rows = new Map(tracks.map(({ id }, row) => [id, row]));
  const frameShift = Math.max(Math.round(frames), -Math.min(...moving.map(({ start }) => start)));
  const movingRows = moving.flatMap(({ trackId }) => rows.get(trackId) ?? []);
  const [top, bottom] = [Math.min(...movingRows), Math.max(...movingRows)];
  const rowShift = movingRows.length > 0 ? clamp(rowsDown, -top, tracks.length - 1 - bottom) : 0;
  if (frameShift === 0 && rowShift === 0 && !copy) return state;
  const levels = restack(moving, highestZ(state) + 1);
  const move = (clip: Clip): Clip => {
    const row = rows.get(clip.trackId);
    const trackId = row === undefined ? clip.trackId : tracks[row + rowShift].id;
    return { ...clip, start: clip.start + frameShift, trackId, z: levels.get(clip.z)! };
  };
  if (copy) return addClips(state, copyClips(moving.map(move)));
  return replaceClips(state, listed, (clip) => (clip.locked ? clip : move(clip)));
}

/** Copies clips, with new ids for them and their groups. */
function copyClips(clips: readonly Clip[]): Clip[] {
  const groups = new Map<string, string>();
  return clips.map((clip) => {
    const { groupId } = clip;
    if (groupId && !groups.has(groupId)) groups.set(groupId, newId('g'));
    return { ...clip, id: newId('c'), groupId: groupId && groups.get(groupId)! };
  });
}

/** Maps the `z` of some clips to successive values from `lowest` up, in the same order. */
export function restack(clips: readonly Clip[], lowest: number): ReadonlyMap<number, number> {
  const levels = [...new Set(clips.map(({ z }) => z))].sort((a, b) => a - b);
  return new Map(levels.map((z, index) => [z, lowest + index]));
}

/** The highest `z`. New clips can have the same, since later ones lie on top. */
export function highestZ({ clips }: SessionState): number {
  return clips.reduce((top, { z }) => Math.max(top, z), 0);
}

/** Copying a selection of thousands of ids would take longer than the edit. */
function toSet(ids: Iterable<string>): ReadonlySet<string> {
  return ids instanceof Set ? ids : new Set(ids);
}
