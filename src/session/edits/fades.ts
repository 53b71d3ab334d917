import type { FrameSpan } from '../../effects/silence';
import { Kept } from '../graph/kept';
import { clipEnd, clipsOnTrack } from '../queries';
import { type Clip, type ClipEdge, type ClipFade, fadeFields, type SessionState } from '../records';
import { updateClips } from './clips';
import { keepsOverlaps, keptAs, keptBehind, keptCrossfade } from './kept-overlaps';
import { withChanges } from './with-changes';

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

/** How long a fade is with what cuts have taken from it. */
export function wholeFade({ length, cut = [0, 0] }: ClipFade): number {
  return cut[0] + length + cut[1];
}

/**
 * What of a fade lies in a piece of its clip: `beyond` frames come between the fade's edge and the piece, which is
 * `length` frames long.
 */
export function cutFade(fade: ClipFade, beyond: number, length: number): ClipFade {
  const whole = wholeFade(fade);
  const first = Math.max(0, beyond + (fade.cut?.[0] ?? 0));
  const left = Math.max(0, Math.min(length, whole - first));
  const kept = keptBehind(fade, beyond);
  // An edge that a cut has made is a new one, unless something goes on there.
  if (left === 0 && beyond > 0 && kept.length === 0) return { length: 0, curve: fade.curve };
  const isCut = left > 0 && left < whole;
  return withChanges(fade, {
    length: left,
    cut: isCut ? [first, whole - first - left] : undefined,
    kept: isCut || kept.length > 0 ? kept : undefined,
  });
}

export type FadeMode = 'none' | 'fade' | 'crossfade';

/** What an edge of a clip does. */
export function fadeMode(
  state: SessionState,
  clip: Clip,
  edge: ClipEdge,
  crossfades: readonly Overlap[] = crossfadesOnTrack(state, clip.trackId),
): FadeMode {
  if (crossfades.some((overlap) => overlap[edge] === clip.id)) return 'crossfade';
  return clip[fadeFields[edge]].length > 0 ? 'fade' : 'none';
}

/**
 * Gives an edge of clips a fade, none, or a crossfade with the clip that it overlaps. An edge that overlaps none has
 * nothing to crossfade with and stays as it is.
 */
export function setClipFadeMode(
  state: SessionState,
  ids: Iterable<string>,
  edge: ClipEdge,
  mode: FadeMode,
): SessionState {
  const listed = new Set(ids);
  const overlaps = findOverlaps(state).filter((overlap) => listed.has(overlap[edge]));
  const overlapping = new Set(overlaps.map((overlap) => overlap[edge]));
  if (mode === 'crossfade') {
    const opposite = edge === 'in' ? 'out' : 'in';
    const neighbours = overlaps.map((overlap) => overlap[opposite]);
    const ask = (_: Clip, { kept }: ClipFade): Partial<ClipFade> => ({
      xf: true,
      kept: kept?.filter(([, , fate]) => fate !== 'covers'),
    });
    return changeFades(changeFades(state, overlapping, edge, ask), neighbours, opposite, ask);
  }
  return changeFades(state, listed, edge, (clip, { length }) => ({
    length: mode === 'none' ? 0 : length || defaultFadeLength(clip, state.sampleRate),
    xf: overlapping.has(clip.id) ? false : undefined,
  }));
}

/** Changes the fade at an edge of clips, and keeps it within them. */
export function setClipFade(
  state: SessionState,
  ids: Iterable<string>,
  edge: ClipEdge,
  change: Partial<ClipFade> | ((clip: Clip) => Partial<ClipFade>),
): SessionState {
  return changeFades(state, ids, edge, (clip, fade) => {
    const changes = typeof change === 'function' ? change(clip) : change;
    const length = Math.round(changes.length ?? fade.length);
    return { ...changes, length: Math.min(clip.length, Math.max(0, length)) };
  });
}

function changeFades(
  state: SessionState,
  ids: Iterable<string>,
  edge: ClipEdge,
  change: (clip: Clip, fade: ClipFade) => Partial<ClipFade>,
): SessionState {
  const field = fadeFields[edge];
  return updateClips(state, ids, (clip) => {
    const fade = clip[field];
    const changes = change(clip, fade);
    // Another length is one of the clip's own.
    const cut = (changes.length ?? fade.length) === fade.length ? fade.cut : undefined;
    return { [field]: withChanges(fade, { ...changes, cut }) };
  });
}

/** Half a second, or a quarter of a short clip. */
export function defaultFadeLength({ length }: Clip, sampleRate: number): number {
  return Math.round(Math.min(sampleRate / 2, length / 4));
}
