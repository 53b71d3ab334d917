import { edges, isSameFade } from '../clip-edges';
import { stackOf } from '../layers';
import { clipEnd } from '../queries';
import { type Clip, type ClipEdge, type EdgeFade, fadeFields, type SessionState } from '../records';
import { replaceClips } from './clips';

/**
 * Replaces clips by pieces of them, or removes them, without changing the sound of the rest: if the new edges would
 * change a fade, `ClipFade.kept` preserves it.
 */
export function cutClips(
  state: SessionState,
  ids: Iterable<string> | null,
  cut: (clip: Clip) => readonly Clip[],
): SessionState {
  /** The clip that each piece comes from, by the piece's id. An uncut clip comes from itself. */
  const origins = new Map(state.clips.map((clip) => [clip.id, clip]));
  const tracks = new Set<string>();
  const after = replaceClips(state, ids, (clip) => {
    const pieces = cut(clip);
    if (pieces[0] !== clip) tracks.add(clip.trackId);
    for (const { id } of pieces) origins.set(id, clip);
    return pieces;
  });
  return keepFades(after, tracks, (piece, edge) => {
    const clip = origins.get(piece.id)!;
    const beyond = edge === 'in' ? piece.start - clip.start : clipEnd(clip) - clipEnd(piece);
    const fade = audibleFade(state, clip, edge);
    if (!fade || fade.to <= beyond || fade.from - beyond >= piece.length) return null;
    return { ...fade, from: fade.from - beyond, to: fade.to - beyond };
  });
}

/** Preserves the fades that the clips of some tracks had before they were moved together. */
export function preserveFades(
  before: SessionState,
  after: SessionState,
  tracks: Iterable<string>,
): SessionState {
  const clips = new Map(before.clips.map((clip) => [clip.id, clip]));
  return keepFades(after, new Set(tracks), ({ id }, edge) => audibleFade(before, clips.get(id)!, edge));
}

function audibleFade(state: SessionState, clip: Clip, edge: ClipEdge): EdgeFade | null {
  return stackOf(state, clip.trackId).layers.get(clip.id)?.fades[edge] ?? null;
}

function keepFades(
  state: SessionState,
  tracks: ReadonlySet<string>,
  fadeBefore: (clip: Clip, edge: ClipEdge) => EdgeFade | null,
): SessionState {
  const kept = replaceClips(state, null, (clip) => {
    const layer = tracks.has(clip.trackId) && stackOf(state, clip.trackId).layers.get(clip.id);
    if (!layer) return clip;
    let changed = clip;
    for (const edge of edges) {
      const heard = fadeBefore(clip, edge);
      if (isSameFade(layer.fades[edge], heard)) continue;
      const field = fadeFields[edge];
      const instead = layer.computedFades[edge];
      const { kept } = clip[field];
      if (kept && isSameFade(kept.heard, heard) && isSameFade(kept.instead, instead)) continue;
      changed = { ...changed, [field]: { ...clip[field], kept: { heard, instead } } };
    }
    return changed;
  });
  // Keeping the crossfade of one clip changes the fades of the other.
  return kept === state ? state : keepFades(kept, tracks, fadeBefore);
}
