import type { FrameSpan } from '../../effects/silence';
import { clipRenderParts } from '../graph/parts';
import { clipEnd } from '../queries';
import { type Clip, type ClipEdge, type ClipFade, fadeFields, type SessionState } from '../records';
import { replaceClips } from './clips';
import { cutFade } from './fades';
import { keepOverlaps } from './kept-overlaps';
import { crossfadesOnTrack, type Overlap } from './overlaps';

const edges = ['in', 'out'] as const;

/**
 * Puts pieces in the place of clips, or nothing, and all that is left sounds as it did. Which clips crossfade goes by
 * their edges, and a cut makes others: wherever that would be heard, the edges keep what was before.
 */
export function cutClips(
  state: SessionState,
  ids: Iterable<string> | null,
  cutUp: (clip: Clip) => readonly Clip[],
): SessionState {
  const origins = new Map(state.clips.map((clip) => [clip.id, clip]));
  const cut = new Set<Clip>();
  const after = replaceClips(state, ids, (clip) => {
    const pieces = cutUp(clip);
    if (pieces[0] !== clip) cut.add(clip);
    for (const { id } of pieces) origins.set(id, clip);
    return pieces;
  });
  const past = { state, cut, origins };
  return keepFades(refuseOthers(keepCrossfades(after, past), past), past);
}

/** What was there before a cut. */
interface Past {
  readonly state: SessionState;
  /** Those that were cut. */
  readonly cut: ReadonlySet<Clip>;
  /** What each clip is a piece of, by the piece's id. A whole clip is its own. */
  readonly origins: ReadonlyMap<string, Clip>;
}

/**
 * Pieces stay in the crossfades that reach them, also where these no longer begin or end with the piece. What is left of
 * the fade is the piece's own then, and goes on when the other clip goes.
 */
function keepCrossfades(after: SessionState, past: Past): SessionState {
  const crossfades = spansByEdge(crossfadesOfCut(past.state, past));
  return changeEdges(after, (piece, edge) => {
    const clip = past.origins.get(piece.id)!;
    if (piece === clip) return piece;
    const [start, end] = [piece.start, clipEnd(piece)];
    const spans = crossfades[edge].get(clip.id)?.filter(([from, to]) => {
      const isWhole = edge === 'in' ? from === start && to < end : to === end && from > start;
      return from < end && to > start && !isWhole;
    });
    if (!spans?.length) return piece;
    const { xf } = clip[fadeFields[edge]];
    const faded = withFade(piece, edge, { ...heardBefore(piece, edge, past), xf });
    return keepOverlaps(faded, edge, spans, 'crossfade');
  });
}

/** A cut in the midst of what a clip covers, or is covered by, is no place to crossfade. */
function refuseOthers(after: SessionState, past: Past): SessionState {
  const pairOf = (pair: Overlap) =>
    edges
      .map((edge) => past.origins.get(pair[edge])!.id)
      .sort()
      .join(' ');
  const known = new Set(crossfadesOfCut(past.state, past).map(pairOf));
  const others = crossfadesOfCut(after, past).filter((pair) => !known.has(pairOf(pair)));
  if (others.length === 0) return after;
  const crossfades = spansByEdge(others);
  const refused = changeEdges(after, (piece, edge) => {
    const spans = crossfades[edge].get(piece.id);
    return spans && beyondEdge(piece, edge, past) > 0 ? keepOverlaps(piece, edge, spans, 'covers') : piece;
  });
  // Refused in one place, two clips may find another one.
  return refused === after ? after : refuseOthers(refused, past);
}

/** Where another crossfade now has the last word on a fade, or none is left, the fade stays as it was heard. */
function keepFades(after: SessionState, past: Past): SessionState {
  const crossfades = spansByEdge(crossfadesOfCut(past.state, past));
  return changeEdges(after, (piece, edge) => {
    if (!crossfades[edge].has(past.origins.get(piece.id)!.id)) return piece;
    const fade = heardBefore(piece, edge, past);
    if (soundsLike(fade, heardFade(after, piece, edge))) return piece;
    const others = crossfadesOnTrack(after, piece.trackId).filter((overlap) => overlap[edge] === piece.id);
    return keepOverlaps(withFade(piece, edge, fade), edge, others.map(spanOf), 'both');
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

/** Where clips that were cut, or pieces of them, crossfade with others. */
function crossfadesOfCut(state: SessionState, { cut, origins }: Past): Overlap[] {
  const tracks = new Set(Array.from(cut, ({ trackId }) => trackId));
  const isCut = (id: string) => cut.has(origins.get(id)!);
  return [...tracks].flatMap((id) =>
    crossfadesOnTrack(state, id).filter((overlap) => isCut(overlap.out) || isCut(overlap.in)),
  );
}

/** Where clips crossfade at their edges, by their ids. */
function spansByEdge(overlaps: readonly Overlap[]): Record<ClipEdge, Map<string, FrameSpan[]>> {
  const spans = { in: new Map<string, FrameSpan[]>(), out: new Map<string, FrameSpan[]>() };
  for (const overlap of overlaps) {
    for (const edge of edges) {
      const list = spans[edge].get(overlap[edge]);
      if (list) list.push(spanOf(overlap));
      else spans[edge].set(overlap[edge], [spanOf(overlap)]);
    }
  }
  return spans;
}

function spanOf({ start, end }: Overlap): FrameSpan {
  return [start, end];
}

function changeEdges(state: SessionState, change: (clip: Clip, edge: ClipEdge) => Clip): SessionState {
  return replaceClips(state, null, (clip) => change(change(clip, 'in'), 'out'));
}

function withFade(clip: Clip, edge: ClipEdge, changes: Partial<ClipFade>): Clip {
  const field = fadeFields[edge];
  return { ...clip, [field]: { ...clip[field], ...changes } };
}
