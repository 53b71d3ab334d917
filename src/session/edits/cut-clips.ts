import type { FrameSpan } from '../../effects/silence';
import { clipRenderParts } from '../graph/parts';
import { clipEnd, clipsOnTrack } from '../queries';
import { type Clip, type ClipEdge, type ClipFade, fadeFields, type SessionState } from '../records';
import { replaceClips } from './clips';
import { crossfadesOnTrack, cutFade, type Overlap } from './fades';
import { keepOverlaps } from './kept-overlaps';

/**
 * Puts pieces in the place of clips, or nothing, and what is left sounds as it did. Which clips crossfade goes by their
 * edges, and a cut makes new ones: wherever that would be heard, the edges keep what was before.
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
  const made = { before: state, origins, tracks };
  return keepFades(refuseOthers(keepCrossfades(after, made), made), made);
}

interface Cut {
  readonly before: SessionState;
  /** The clip that each one is a piece of, by the piece's id. Whole ones are their own. */
  readonly origins: ReadonlyMap<string, Clip>;
  /** Those on which clips were cut. */
  readonly tracks: readonly string[];
}

/**
 * Pieces stay in the crossfades that reach them, also where these no longer begin or end with the piece. What is left of
 * the fade is the piece's own then, and goes on when the other clip goes.
 */
function keepCrossfades(after: SessionState, cut: Cut): SessionState {
  const crossfades = spansByEdge(crossfadesOn(cut.before, cut.tracks));
  return changeEdges(after, cut.tracks, (piece, edge) => {
    const clip = cut.origins.get(piece.id)!;
    if (piece === clip) return piece;
    const [start, end] = [piece.start, clipEnd(piece)];
    const spans = crossfades[edge].get(clip.id)?.filter(([from, to]) => {
      const isWhole = edge === 'in' ? from === start && to < end : to === end && from > start;
      return from < end && to > start && !isWhole;
    });
    if (!spans?.length) return piece;
    const { xf } = clip[fadeFields[edge]];
    const faded = changeFade(piece, edge, { ...heardBefore(piece, edge, cut), xf });
    return keepOverlaps(faded, edge, spans, 'crossfade');
  });
}

/** A cut in the midst of what a clip covers, or is covered by, is no place to crossfade. */
function refuseOthers(after: SessionState, cut: Cut): SessionState {
  const { before, origins, tracks } = cut;
  const nameOf = (one: string, other: string) => [one, other].sort().join(' ');
  const known = new Set(crossfadesOn(before, tracks).map((pair) => nameOf(pair.out, pair.in)));
  const isKnown = (pair: Overlap) => known.has(nameOf(origins.get(pair.out)!.id, origins.get(pair.in)!.id));
  const spans = spansByEdge(crossfadesOn(after, tracks).filter((pair) => !isKnown(pair)));
  const refused = changeEdges(after, tracks, (piece, edge) => {
    const found = spans[edge].get(piece.id);
    return found && beyondEdge(piece, edge, cut) > 0 ? keepOverlaps(piece, edge, found, 'covers') : piece;
  });
  // Without that one, two clips may find another place to crossfade.
  return refused === after ? after : refuseOthers(refused, cut);
}

/** Where another crossfade now has the last word on a fade, or none is left, the fade stays as it was heard. */
function keepFades(after: SessionState, cut: Cut): SessionState {
  const [then, now] = [cut.before, after].map((state) => spansByEdge(crossfadesOn(state, cut.tracks)));
  return changeEdges(after, cut.tracks, (piece, edge) => {
    const crossfades = now[edge].get(piece.id);
    if (!crossfades && !then[edge].has(cut.origins.get(piece.id)!.id)) return piece;
    const heard = heardBefore(piece, edge, cut);
    const { [fadeFields[edge]]: fade } = clipRenderParts(after, piece.trackId).get(piece.id) ?? piece;
    if (soundsLike(heard, fade)) return piece;
    return keepOverlaps(changeFade(piece, edge, heard), edge, crossfades ?? [], 'both');
  });
}

/** What one heard of the fade at an edge where the piece lies now. */
function heardBefore(piece: Clip, edge: ClipEdge, cut: Cut): Pick<ClipFade, 'length' | 'curve' | 'cut'> {
  const clip = cut.origins.get(piece.id)!;
  const whole = (clipRenderParts(cut.before, clip.trackId).get(clip.id) ?? clip)[fadeFields[edge]];
  const { length, curve, cut: outside } = cutFade(whole, beyondEdge(piece, edge, cut), piece.length);
  return { length, curve, cut: outside };
}

/** How much of the uncut clip lies beyond an edge of its piece. */
function beyondEdge(piece: Clip, edge: ClipEdge, { origins }: Cut): number {
  const clip = origins.get(piece.id)!;
  return edge === 'in' ? piece.start - clip.start : clipEnd(clip) - clipEnd(piece);
}

function soundsLike(one: ClipFade, other: ClipFade): boolean {
  if (one.length !== other.length) return false;
  const isPlaced = one.cut?.[0] === other.cut?.[0] && one.cut?.[1] === other.cut?.[1];
  return one.length === 0 || (one.curve === other.curve && isPlaced);
}

function crossfadesOn(state: SessionState, tracks: readonly string[]): Overlap[] {
  return tracks.flatMap((id) => crossfadesOnTrack(state, id));
}

/** The spans of overlaps by the ids of the clips that begin and end in them. */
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
  tracks: readonly string[],
  change: (clip: Clip, edge: ClipEdge) => Clip,
): SessionState {
  const listed = new Set(tracks);
  return replaceClips(state, null, (clip) =>
    listed.has(clip.trackId) ? change(change(clip, 'in'), 'out') : clip,
  );
}

function changeFade(clip: Clip, edge: ClipEdge, changes: Partial<ClipFade>): Clip {
  const field = fadeFields[edge];
  return { ...clip, [field]: { ...clip[field], ...changes } };
}
