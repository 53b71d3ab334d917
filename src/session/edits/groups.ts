import { newId } from '../../core/documents/new-id';
import { clipEnd, clipStackOrder, expandGroups, findClip } from '../queries';
import type { SessionState } from '../records';
import { restack, topLevel, updateClips } from './clips';

/** Puts clips over all others. */
export function bringClipsToFront(state: SessionState, ids: Iterable<string>): SessionState {
  const listed = new Set(ids);
  const clips = state.clips.filter(({ id }) => listed.has(id));
  const levels = restack(clips, topLevel(state) + 1);
  return updateClips(state, listed, ({ z }) => ({ z: levels.get(z)! }));
}

/** Whether a clip that is not listed lies over one that is. */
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

/** Puts clips below all others. */
export function sendClipsToBack(state: SessionState, ids: Iterable<string>): SessionState {
  const listed = new Set(ids);
  const lowest = state.clips.reduce((level, { z }) => Math.min(level, z), 0);
  const clips = state.clips.filter(({ id }) => listed.has(id));
  const levels = restack(clips, 0);
  return updateClips(state, listed, ({ z }) => ({ z: lowest - levels.size + levels.get(z)! }));
}

/** Makes one group of clips, out of whatever groups they are in. One clip alone is no group. */
export function groupClips(state: SessionState, ids: Iterable<string>): SessionState {
  const listed = new Set(ids);
  return listed.size < 2 ? state : updateClips(state, listed, { groupId: newId('g') });
}

/** Breaks up every group that one of the clips is in. */
export function ungroupClips(state: SessionState, ids: Iterable<string>): SessionState {
  return updateClips(state, expandGroups(state, ids), { groupId: null });
}

/** Takes a clip out of its group. Where only one would be left, there is no group any more. */
export function removeFromGroup(state: SessionState, id: string): SessionState {
  const groupId = findClip(state, id)?.groupId;
  if (!groupId) return state;
  const members = state.clips.filter((clip) => clip.groupId === groupId);
  return members.length > 2 ? updateClips(state, [id], { groupId: null }) : ungroupClips(state, [id]);
}
