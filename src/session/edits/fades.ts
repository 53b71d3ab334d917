import { opposite } from '../clip-edges';
import { type Clip, type ClipEdge, type ClipFade, fadeFields, type SessionState } from '../records';
import { updateClips } from './clips';
import { crossfadesOnTrack, findOverlaps, type Overlap } from './overlaps';
import { withChanges } from './with-changes';

/** The length of a fade including the parts that were cut off. */
export function uncutFadeLength({ length, cut = [0, 0] }: ClipFade): number {
  return cut[0] + length + cut[1];
}

/**
 * The part of a fade that lies in a piece of its clip. The piece is `length` frames long and begins `beyond` frames
 * from the faded edge.
 */
export function cutFade(fade: ClipFade, beyond: number, length: number): ClipFade {
  const uncutLength = uncutFadeLength(fade);
  const first = Math.max(0, beyond + (fade.cut?.[0] ?? 0));
  const left = Math.max(0, Math.min(length, uncutLength - first));
  const isCut = left > 0 && left < uncutLength;
  const cut = isCut ? ([first, uncutLength - first - left] as const) : undefined;
  if (beyond <= 0) return withChanges(fade, { length: left, cut });
  const lost = (fade.beyond ?? 0) + beyond;
  // A new edge at a cut has no settings of its own, unless a fade continues there.
  if (left === 0) return { length: 0, curve: fade.curve, beyond: lost };
  return withChanges(fade, { length: left, cut, beyond: lost, kept: undefined });
}

export type FadeMode = 'none' | 'fade' | 'crossfade';

/** The kind of fade at an edge of a clip. */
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
 * Gives an edge of clips a fade, none, or a crossfade with the clip that it overlaps. Without an overlap, "crossfade"
 * changes nothing.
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
    const neighbours = overlaps.map((overlap) => overlap[opposite[edge]]);
    const requested = () => ({ xf: true });
    return changeFades(
      changeFades(state, overlapping, edge, requested),
      neighbours,
      opposite[edge],
      requested,
    );
  }
  return changeFades(state, listed, edge, (clip, { length }) => ({
    length: mode === 'none' ? 0 : length || defaultFadeLength(clip, state.sampleRate),
    xf: overlapping.has(clip.id) ? false : undefined,
  }));
}

/** Changes the fade at an edge of clips, limited to the length of the clip. */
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
    // A new length replaces the rest of a fade that was cut.
    const cut = (changes.length ?? fade.length) === fade.length ? fade.cut : undefined;
    return { [field]: withChanges(fade, { ...changes, cut, kept: undefined }) };
  });
}

/** Half a second, or a quarter of a short clip. */
export function defaultFadeLength({ length }: Clip, sampleRate: number): number {
  return Math.round(Math.min(sampleRate / 2, length / 4));
}
