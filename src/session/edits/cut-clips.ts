import type { FrameSpan } from '../../effects/silence';
import { clipRenderParts } from '../graph/parts';
import { clipEnd, clipsOnTrack } from '../queries';
import { type Clip, type ClipEdge, type ClipFade, fadeFields, type SessionState } from '../records';
import { replaceClips } from './clips';
import { crossfadesOnTrack, cutFade, type Overlap } from './fades';
import { keepOverlaps } from './kept-overlaps';

/**
 * Puts pieces in the place of clips, or nothing, and all that is left sounds as it did. Which clips crossfade goes by
 * their edges, and a cut makes others: wherever that would be heard, the edges keep what was before.
 */
export function cutClips(
  state: SessionState,
  ids: Iterable<string> | null,
  cut: (clip: Clip) => readonly Clip[],
): SessionState {
  const origins = new Map(state.clips.map((clip) => [clip.id, clip]));
  const after = replaceClips(state, ids, (clip) => {
    const pieces = cut(clip);
    for (const { id } of pieces) origins.set(id, clip);
    return pieces;
  });
  const trackIds = state.tracks.map(({ id }) => id);
  const tracks = trackIds.filter((id) => clipsOnTrack(state, id) !== clipsOnTrack(after, id));
  const past = { state, tracks, origins };
  return keepFades(refuseOthers(keepCrossfades(after, past), past), past);
}

/** What was there before a cut. */
interface Past {
  readonly state: SessionState;
  /** Those that were cut. */
  readonly tracks: readonly string[];
  /** What each clip is a piece of, by the piece's id. A whole clip is its own. */
  readonly origins: ReadonlyMap<string, Clip>;
}

/**
 * Pieces stay in the crossfades that reach them, also where these no longer begin or end with the piece. What is left of
 * the fade is the piece's own then, and goes on when the other clip goes.
 */
function keepCrossfades(after: SessionState, past: Past): SessionState {
  const crossfades = spansByEdge(crossfadesOn(past.state, past.tracks));
  return changeEdges(after, past, (piece, edge) => {
    const clip = past.origins.get(piece.id)!;
    if (piece === clip) return piece;
    const [start, end] = [piece.start, clipEnd(piece)];
    const spans = crossfades[edge].get(clip.id)?.filter(([from, to]) => {
      const isWhole = edge === 'in' ? from === start && to < end : to === end && from > start;
      return from < end && to > start && !isWhole;
    });
    if (!spans?.length) return piece;
    const { xf } = clip[fadeFields[edge]];
    return keepOverlaps(
      withFade(piece, edge, { ...heardBefore(piece, edge, past), xf }),
      edge,
      spans,
      'crossfade',
    );
  });
}

/** A cut in the midst of what a clip covers, or is covered by, is no place to crossfade. */
function refuseOthers(after: SessionState, past: Past): SessionState {
  const pairOf = (one: string, other: string) => [one, other].sort().join(' ');
  const known = new Set(crossfadesOn(past.state, past.tracks).map(({ out, in: into }) => pairOf(out, into)));
  const originOf = (id: string) => past.origins.get(id)!.id;
  const others = crossfadesOn(after, past.tracks).filter(
    ({ out, in: into }) => !known.has(pairOf(originOf(out), originOf(into))),
  );
  const crossfades = spansByEdge(others);
  const refused = changeEdges(after, past, (piece, edge) => {
    const spans = crossfades[edge].get(piece.id);
    return spans && beyondEdge(piece, edge, past) > 0 ? keepOverlaps(piece, edge, spans, 'covers') : piece;
  });
  // Refused in one place, two clips may find another one.
  return refused === after ? after : refuseOthers(refused, past);
}

/** Where another crossfade now has the last word on a fade, or none is left, the fade stays as it was heard. */
function keepFades(after: SessionState, past: Past): SessionState {
  const before = spansByEdge(crossfadesOn(past.state, past.tracks));
  const now = spansByEdge(crossfadesOn(after, past.tracks));
  return changeEdges(after, past, (piece, edge) => {
    const spans = now[edge].get(piece.id) ?? [];
    if (spans.length === 0 && !before[edge].has(past.origins.get(piece.id)!.id)) return piece;
    const fade = heardBefore(piece, edge, past);
    if (soundsLike(fade, heardFade(after, piece, edge))) return piece;
    return keepOverlaps(withFade(piece, edge, fade), edge, spans, 'both');
  });
}

/** What one heard of a fade where the piece lies now. */
function heardBefore(piece: Clip, edge: ClipEdge, past: Past): Pick<ClipFade, 'length' | 'curve' | 'cut'> {
  const whole = heardFade(past.state, past.origins.get(piece.id)!, edge);
  const { length, curve, cut } = cutFade(whole, beyondEdge(piece, edge, past), piece.length);
  return { length, curve, cut };
}

function heardFade(state: SessionState, clip: Clip, edge: ClipEdge): ClipFade {
  return (clipRenderParts(state, clip.trackId).get(clip.id) ?? clip)[fadeFields[edge]];
}

function soundsLike(one: ClipFade, other: ClipFade): boolean {
  if (one.length !== other.length) return false;
  const isPlaced = one.cut?.[0] === other.cut?.[0] && one.cut?.[1] === other.cut?.[1];
  return one.length === 0 || (one.curve === other.curve && isPlaced);
}

/** How much of the uncut clip lies beyond an edge of its piece. */
function beyondEdge(piece: Clip, edge: ClipEdge, { origins }: Past): number {
  const clip = origins.get(piece.id)!;
  return edge === 'in' ? piece.start - clip.start : clipEnd(clip) - clipEnd(piece);
}

function crossfadesOn(state: SessionState, tracks: readonly string[]): Overlap[] {
  return tracks.flatMap((id) => crossfadesOnTrack(state, id));
}

/** Where clips crossfade at their edges, by their ids. */
function spansByEdge(overlaps: readonly Overlap[]): Record<ClipEdge, Map<string, FrameSpan[]>> {
  const spans = { in: new Map<string, FrameSpan[]>(), out: new Map<string, FrameSpan[]>() };
  for (const overlap of overlaps) {
    for (const edge of ['in', 'out'] as const) {
      const list = spans[edge].get(overlap[edge]);
      if (list) list.push([overlap.start, overlap.end]);
      else spans[edge].set(overlap[edge], [[overlap.start, overlap.end]]);
    }
  }
  return spans;
}

function changeEdges(
  state: SessionState,
  { tracks }: Past,
  change: (clip: Clip, edge: ClipEdge) => Clip,
): SessionState {
  const cut = new Set(tracks);
  return replaceClips(state, null, (clip) =>
    cut.has(clip.trackId) ? change(change(clip, 'in'), 'out') : clip,
  );
}

function withFade(clip: Clip, edge: ClipEdge, changes: Partial<ClipFade>): Clip {
  const field = fadeFields[edge];
  return { ...clip, [field]: { ...clip[field], ...changes } };
}
