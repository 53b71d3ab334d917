import { newId } from '../../core/documents/new-id';
import { clipEnd, clipStackOrder, expandGroups, findClip } from '../queries';
import type { SessionState } from '../records';
import { highestZ, restack, updateClips } from './clips';

export function bringClipsToFront(state: SessionState, ids: Iterable<string>): SessionState {
  const listed = new Set(ids);
  const clips = state.clips.filter(({ id }) => listed.has(id));
  const levels = restack(clips, highestZ(state) + 1);
  return updateClips(state, listed, ({ z }) => ({ z: levels.get(z)! }));
}

/** Whether another clip covers a part of the listed ones. */
export function areCovered(state: SessionState, listedIds: Iterable<string>): boolean {
  const ids = new Set(listedIds);
  const order = clipStackOrder(state);
  const listed = state.clips.filter(({ id }) => ids.has(id));
  return state.clips.some(
    (other) =>
      !ids.has(other.id) &&
      listed.some(
        (clip) =>
          clip.trackId === other.trackId &&
          other.start < clipEnd(clip) &&
          clipEnd(other) > clip.start &&
          order.get(other.id)! > order.get(clip.id)!,
      ),
  );
}

export function sendClipsToBack(state: SessionState, ids: Iterable<string>): SessionState {
  const listed = new Set(ids);
  const lowest = state.clips.reduce((level, { z }) => Math.min(level, z), 0);
  const clips = state.clips.filter(({ id }) => listed.has(id));
  const levels = restack(clips, 0);
  return updateClips(state, listed, ({ z }) => ({ z: lowest - levels.size + levels.get(z)! }));
}

/** Groups clips, and removes them from their previous groups. A single clip makes no group. */
export function groupClips(state: SessionState, ids: Iterable<string>): SessionState {
  const listed = new Set(ids);
  return listed.size < 2 ? state : updateClips(state, listed, { groupId: newId('g') });
}

/** Dissolves all groups of the given clips. */
export function ungroupClips(state: SessionState, ids: Iterable<string>): SessionState {
  return updateClips(state, expandGroups(state, ids), { groupId: null });
}

/** Removes a clip from its group. Dissolves the group if only one other clip is left. */
export function removeFromGroup(state: SessionState, id: string): SessionState {
  const groupId = findClip(state, id)?.groupId;
  if (!groupId) return state;
  const members = state.clips.filter((clip) => clip.groupId === groupId);
  return members.length > 2 ? updateClips(state, [id], { groupId: null }) : ungroupClips(state, [id]);
}
