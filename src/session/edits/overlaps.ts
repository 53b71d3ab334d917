import { Kept } from '../../core/kept';
import type { FrameSpan } from '../../effects/silence';
import { clipEnd, clipsOnTrack } from '../queries';
import type { Clip, SessionState } from '../records';
import { keepsOverlaps, keptAs, keptCrossfade } from './kept-overlaps';

/** Two clips of a track, one of which begins within the other. Of pieces, the span that their whole clips share. */
export interface Overlap {
  readonly trackId: string;
  /** The clip that ends in it. */
  readonly out: string;
  readonly in: string;
  readonly start: number;
  readonly end: number;
}

/** Where a later clip begins within an earlier one and outlasts it. Muted clips do not count. */
export function findOverlaps(state: Pick<SessionState, 'clips'>): Overlap[] {
  return tracksWithClips(state).flatMap((id) =>
    overlappingPairs(clipsOnTrack(state, id)).map(describeOverlap),
  );
}

/** Whether one clip passes into the other, by what their edges say and then by the session's setting. */
export function crossfadeAllowed({ autoCrossfade }: SessionState, out: Clip, into: Clip): boolean {
  const [left, right] = [out.fadeOut.xf, into.fadeIn.xf];
  return left !== false && right !== false && (left || right || autoCrossfade);
}

/** Whether both of two clips of a track are heard where they overlap. Otherwise one hides the other. */
export function doCrossfade(state: SessionState, one: Clip, other: Clip): boolean {
  const pair = one.start < other.start ? pairUp(one, other) : pairUp(other, one);
  return pair !== null && isActive(state, pair);
}

/** The overlaps in which both clips are heard. */
export function activeCrossfades(state: SessionState): Overlap[] {
  return tracksWithClips(state).flatMap((id) => crossfadesOnTrack(state, id));
}

const crossfades = new Kept<readonly Clip[], readonly Overlap[]>();

/** Those of one track. Worked out once for each list of clips. */
export function crossfadesOnTrack(state: SessionState, trackId: string): readonly Overlap[] {
  const clips = clipsOnTrack(state, trackId);
  return crossfades.get(clips, [state.autoCrossfade], () =>
    overlappingPairs(clips)
      .filter((pair) => isActive(state, pair))
      .map(describeOverlap),
  );
}

function tracksWithClips({ clips }: Pick<SessionState, 'clips'>): string[] {
  return [...new Set(clips.map(({ trackId }) => trackId))];
}

type Pair = readonly [out: Clip, into: Clip, span: FrameSpan];

function isActive(state: SessionState, [out, into, span]: Pair): boolean {
  const covers = keptAs(out, 'out', span) === 'covers' || keptAs(into, 'in', span) === 'covers';
  return !covers && crossfadeAllowed(state, out, into);
}

function overlappingPairs(clips: readonly Clip[]): Pair[] {
  const list = clips.filter(({ mute }) => !mute).sort((a, b) => a.start - b.start || a.length - b.length);
  const keeps = list.map(({ fadeIn, fadeOut }) => keepsOverlaps(fadeIn) || keepsOverlaps(fadeOut));
  const pairs: Pair[] = [];
  let [later, keeping] = [0, 0];
  for (const [index, out] of list.entries()) {
    const end = clipEnd(out);
    while (later < list.length && list[later].start <= out.start) later++;
    while (keeping < list.length && (keeping <= index || !keeps[keeping])) keeping++;
    // Of whole clips, those that start together make no pair. Thousands may lie at one place.
    const next = keeps[index] ? index + 1 : Math.min(later, keeping);
    for (let i = next; i < list.length && list[i].start < end; i++) {
      const pair = pairUp(out, list[i]);
      if (pair) pairs.push(pair);
    }
  }
  return pairs;
}

/** Two clips in the order of their starts as those that could crossfade. */
function pairUp(first: Clip, second: Clip): Pair | null {
  const kept = keptCrossfade(first, second);
  if (kept) return [first, second, kept];
  const turned = keptCrossfade(second, first);
  if (turned) return [second, first, turned];
  const end = clipEnd(first);
  const passes = first.start < second.start && second.start < end && end < clipEnd(second);
  return passes ? [first, second, [second.start, end]] : null;
}

function describeOverlap([out, into, [start, end]]: Pair): Overlap {
  return { trackId: out.trackId, out: out.id, in: into.id, start, end };
}
