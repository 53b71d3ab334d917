import { stackOf } from '../layers';
import { clipEnd } from '../queries';
import { type Clip, type ClipEdge, fadeFields, type SessionState, type Slope } from '../records';
import { edges, isSameSlope } from '../slopes';
import { replaceClips } from './clips';

/**
 * Puts pieces in the place of clips, or nothing, and all that is left sounds as it did: wherever the new edges would have
 * clips come or go in another way, they keep the old one.
 */
export function cutClips(
  state: SessionState,
  ids: Iterable<string> | null,
  cutUp: (clip: Clip) => readonly Clip[],
): SessionState {
  /** What each clip is a piece of, by the piece's id. A whole clip is its own. */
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

/** Has the clips of tracks come and go as they did before they were moved together. */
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
      const instead = layer.ruled[edge];
      const { kept } = clip[field];
      if (kept && isSameSlope(kept.heard, heard) && isSameSlope(kept.instead, instead)) continue;
      keeping = { ...keeping, [field]: { ...clip[field], kept: { heard, instead } } };
    }
    return keeping;
  });
  // What lower clips keep can change what higher ones meet.
  return kept === state ? state : keepSlopes(kept, tracks, slopeBefore);
}
