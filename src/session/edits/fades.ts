import type { FrameSpan } from '../../effects/silence';
import { clipEnd, clipsOnTrack } from '../queries';
import type { Clip, ClipEdge, ClipFade, SessionState } from '../records';
import { updateClips } from './clips';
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
export function findOverlaps({ clips }: Pick<SessionState, 'clips'>): Overlap[] {
  return overlappingPairs(clips).map(describeOverlap);
}

/** Whether one clip passes into the other, by what their edges say and then by the session's setting. */
export function crossfadeAllowed({ autoCrossfade }: SessionState, out: Clip, into: Clip): boolean {
  const [left, right] = [out.fadeOut.xf, into.fadeIn.xf];
  return left !== false && right !== false && (left || right || autoCrossfade);
}

/** Where two clips of a track pass into each other, the first of which starts no later. Null: one hides the other. */
export function crossfadeSpan(state: SessionState, first: Clip, second: Clip): FrameSpan | null {
  const pair = pairUp(first, second);
  return pair && crossfadeAllowed(state, pair[0], pair[1]) ? pair[2] : null;
}

/** The overlaps in which both clips are heard. */
export function activeCrossfades(state: SessionState): Overlap[] {
  return overlappingPairs(state.clips)
    .filter(([out, into]) => crossfadeAllowed(state, out, into))
    .map(describeOverlap);
}

type Pair = readonly [out: Clip, into: Clip, span: FrameSpan];

function overlappingPairs(clips: readonly Clip[]): Pair[] {
  const byTrack = new Map<string, Clip[]>();
  for (const clip of clips) {
    if (clip.mute) continue;
    const list = byTrack.get(clip.trackId);
    if (list) list.push(clip);
    else byTrack.set(clip.trackId, [clip]);
  }
  const pairs: Pair[] = [];
  for (const list of byTrack.values()) {
    list.sort((a, b) => a.start - b.start || a.length - b.length);
    // Of whole clips, those that start together make no pair. Thousands may lie at one place.
    const whole = list.every(({ fadeIn, fadeOut }) => !fadeIn.cut && !fadeOut.cut);
    let later = 0;
    for (const [index, out] of list.entries()) {
      const end = clipEnd(out);
      while (later < list.length && list[later].start <= out.start) later++;
      for (let i = whole ? later : index + 1; i < list.length && list[i].start < end; i++) {
        const pair = pairUp(out, list[i]);
        if (pair) pairs.push(pair);
      }
    }
  }
  return pairs;
}

/** Two clips in the order of their starts as those that could crossfade. */
function pairUp(first: Clip, second: Clip): Pair | null {
  const pieces = crossfadePieces(first, second) ?? crossfadePieces(second, first);
  if (pieces) return pieces;
  const end = clipEnd(first);
  const passes = first.start < second.start && second.start < end && end < clipEnd(second);
  return passes ? [first, second, [second.start, end]] : null;
}

function describeOverlap([out, into, [start, end]]: Pair): Overlap {
  return { trackId: out.trackId, out: out.id, in: into.id, start, end };
}

/**
 * Clips that crossfaded before one of them was cut there do so in pieces, too, as long as these lie in their old places:
 * what is left of their fades spans the same frames.
 */
function crossfadePieces(out: Clip, into: Clip): Pair | null {
  const { fadeOut } = out;
  const { fadeIn } = into;
  if (!fadeOut.cut && !fadeIn.cut) return null;
  const start = into.start - (fadeIn.cut?.[0] ?? 0);
  const end = clipEnd(out) + (fadeOut.cut?.[0] ?? 0);
  const fits = (fade: ClipFade) => !fade.cut || wholeFade(fade) === end - start;
  const begins = fadeOut.cut !== undefined || out.start <= start;
  const ends = fadeIn.cut !== undefined || clipEnd(into) >= end;
  return end > start && begins && ends && fits(fadeOut) && fits(fadeIn) ? [out, into, [start, end]] : null;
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
  const left = Math.min(length, whole - first);
  if (left <= 0) return beyond > 0 ? { length: 0, curve: fade.curve } : fade;
  const cut = [first, whole - first - left] as const;
  return withChanges(fade, { length: left, cut: fade.cut || cut[0] + cut[1] > 0 ? cut : undefined });
}

export type FadeMode = 'none' | 'fade' | 'crossfade';

export const fadeFields = { in: 'fadeIn', out: 'fadeOut' } as const;

/** What an edge of a clip does. */
export function fadeMode(
  state: SessionState,
  clip: Clip,
  edge: ClipEdge,
  crossfades: readonly Overlap[] = activeCrossfades({ ...state, clips: clipsOnTrack(state, clip.trackId) }),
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
    const asked = changeFades(state, overlapping, edge, () => ({ xf: true }));
    return changeFades(asked, neighbours, opposite, () => ({ xf: true }));
  }
  return changeFades(state, listed, edge, (clip, { length }) => ({
    length: mode === 'none' ? 0 : length || defaultFadeLength(clip, state.sampleRate),
    xf: overlapping.has(clip.id) ? false : undefined,
  }));
}

/**
 * For clips that were cut in `after`: where a cut makes one overlap another clip in part, they do not crossfade. What lay
 * hidden under the whole clip would be heard otherwise.
 */
export function refuseNewCrossfades(before: SessionState, after: SessionState): SessionState {
  const uncut = new Map(before.clips.map((clip) => [clip.id, clip]));
  const pieces = after.clips.filter((clip) => uncut.get(clip.id) !== clip);
  if (pieces.length === 0) return after;
  const tracks = new Set(pieces.map(({ trackId }) => trackId));
  const crossfades = ({ clips, ...state }: SessionState) =>
    activeCrossfades({ ...state, clips: clips.filter(({ trackId }) => tracks.has(trackId)) });
  /** The clip that each one is a piece of. The pieces behind cuts follow the first one. */
  const origins = new Map<string, string>();
  let origin = '';
  for (const { id } of after.clips) {
    if (uncut.has(id)) origin = id;
    origins.set(id, origin);
  }
  const known = new Set(crossfades(before).map((overlap) => `${overlap.out} ${overlap.in}`));
  const cut = new Set(pieces.map(({ id }) => id));
  const isKnown = (overlap: Overlap) => known.has(`${origins.get(overlap.out)} ${origins.get(overlap.in)}`);
  const all = crossfades(after);
  const old = all.filter(isKnown);
  return all.reduce((state, overlap) => {
    if (isKnown(overlap)) return state;
    // An edge that goes on crossfading with another clip cannot refuse to.
    const isTaken = (edge: ClipEdge) => old.some((other) => other[edge] === overlap[edge]);
    const edge = cut.has(overlap.out) && !isTaken('out') ? 'out' : 'in';
    return changeFades(state, [overlap[edge]], edge, () => ({ xf: false }));
  }, after);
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
