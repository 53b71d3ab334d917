import { stackOf } from '../layers';
import { clipEnd } from '../queries';
import { type Clip, type ClipEdge, fadeFields, type SessionState, type Slope } from '../records';
import { edges, isSameSlope } from '../slopes';
import { replaceClips } from './clips';

/**
 * Replaces clips by pieces of them, or removes them, without changing how the rest sounds: where the new edges would
 * give a clip another fade, it keeps the one that it had.
 */
export function cutClips(
  state: SessionState,
  ids: Iterable<string> | null,
  cutUp: (clip: Clip) => readonly Clip[],
): SessionState {
  /** The clip that each piece comes from, by the piece's id. An uncut clip comes from itself. */
  const origins = new Map(state.clips.map((clip) => [clip.id, clip]));
  const tracks = new Set<string>();
  const after = replaceClips(state, ids, (clip) => {
    const pieces = cutUp(clip);
    if (pieces[0] !== clip) tracks.add(clip.trackId);
    for (const { id } of pieces) origins.set(id, clip);
    return pieces;
  });
  return keepSlopes(after, tracks, (piece, edge) => {
    const clip = origins.get(piece.id)!;
    const beyond = edge === 'in' ? piece.start - clip.start : clipEnd(clip) - clipEnd(piece);
    const slope = slopeOf(state, clip, edge);
    if (!slope || slope.to <= beyond || slope.from - beyond >= piece.length) return null;
    return { ...slope, from: slope.from - beyond, to: slope.to - beyond };
  });
}

/** Keeps the fades that the clips of some tracks had before they were moved together. */
export function keepSound(before: SessionState, after: SessionState, tracks: Iterable<string>): SessionState {
  const clips = new Map(before.clips.map((clip) => [clip.id, clip]));
  return keepSlopes(after, new Set(tracks), ({ id }, edge) => slopeOf(before, clips.get(id)!, edge));
}

function slopeOf(state: SessionState, clip: Clip, edge: ClipEdge): Slope | null {
  return stackOf(state, clip.trackId).layers.get(clip.id)?.slopes[edge] ?? null;
}

function keepSlopes(
  state: SessionState,
  tracks: ReadonlySet<string>,
  slopeBefore: (clip: Clip, edge: ClipEdge) => Slope | null,
): SessionState {
  const kept = replaceClips(state, null, (clip) => {
    const layer = tracks.has(clip.trackId) && stackOf(state, clip.trackId).layers.get(clip.id);
    if (!layer) return clip;
    let keeping = clip;
    for (const edge of edges) {
      const heard = slopeBefore(clip, edge);
      if (isSameSlope(layer.slopes[edge], heard)) continue;
      const field = fadeFields[edge];
      const instead = layer.computed[edge];
      const { kept } = clip[field];
      if (kept && isSameSlope(kept.heard, heard) && isSameSlope(kept.instead, instead)) continue;
      keeping = { ...keeping, [field]: { ...clip[field], kept: { heard, instead } } };
    }
    return keeping;
  });
  // A crossfade that one clip keeps changes the fades of the other one.
  return kept === state ? state : keepSlopes(kept, tracks, slopeBefore);
}
