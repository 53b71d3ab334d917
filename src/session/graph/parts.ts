import type { FrameSpan } from '../../core/frame-spans';
import { WeakMemo } from '../../core/weak-memo';
import { fadeCurve } from '../../engine/mix/fade';
import type { OverlapFade } from '../../engine/mix/graph';
import { depthAt, edges, frameAt, frameInside } from '../clip-edges';
import { cutFade, uncutFadeLength } from '../edits/fades';
import { type Layer, stackOf } from '../layers';
import { clipsOnTrack } from '../queries';
import {
  type Clip,
  type ClipEdge,
  type ClipFade,
  type EdgeFade,
  fadeFields,
  type SessionState,
} from '../records';

/** The audible parts of a clip, and its fades. */
export interface ClipParts {
  readonly parts: readonly FrameSpan[];
  readonly fadeIn: ClipFade;
  readonly fadeOut: ClipFade;
  /** Further fades that clips above this one cause. */
  readonly overlapFades?: readonly OverlapFade[];
}

const partsByClips = new WeakMemo<readonly Clip[], ReadonlyMap<string, ClipParts>>();

/**
 * The audible parts of the clips of a track, for playback and drawing. Muted clips have no entry. Cached for each list
 * of clips.
 */
export function clipRenderParts(state: SessionState, trackId: string): ReadonlyMap<string, ClipParts> {
  const clips = clipsOnTrack(state, trackId);
  return partsByClips.get(clips, [state.autoCrossfade], () => {
    const { layers } = stackOf(state, trackId);
    const audible = clips.filter(({ mute }) => !mute);
    return new Map(audible.map((clip) => [clip.id, partsOf(clip, layers.get(clip.id))]));
  });
}

function partsOf(clip: Clip, layer: Layer | undefined): ClipParts {
  if (!layer) return { parts: [], fadeIn: clip.fadeIn, fadeOut: clip.fadeOut };
  const overlapFades = new Set(layer.overlapFades);
  // A fade at an edge is passed to the engine as the clip's own, even if a clip above causes it: only then does the
  // engine fade out the pre-roll of the clip's effects, whose end would click.
  const edgeFadeAt = (edge: ClipEdge): EdgeFade | null => {
    if (layer.fades[edge]) return layer.fades[edge];
    for (const fade of overlapFades) {
      const edgeFade = asEdgeFade(fade, clip, edge);
      if (edgeFade && overlapFades.delete(fade)) return edgeFade;
    }
    return null;
  };
  const fadeAt = (edge: ClipEdge): ClipFade => {
    const edgeFade = edgeFadeAt(edge);
    if (!edgeFade) return { length: 0, curve: clip[fadeFields[edge]].curve };
    const { from, to, curve } = edgeFade;
    return cutFade({ length: to - from, curve }, -from, clip.length);
  };
  const [fadeIn, fadeOut] = [fadeAt('in'), fadeAt('out')];
  return { parts: layer.parts, fadeIn, fadeOut, overlapFades: [...overlapFades] };
}

/** The gain of all fades of a clip at one of its edges. */
export function fadeGainAt(clip: Clip, edge: ClipEdge, rendered: ClipParts): number {
  const [frame, inside] = [frameAt(clip, edge), frameInside(clip, edge, 0)];
  const gains = edges.map((side) => {
    const fade = rendered[fadeFields[side]];
    const passed = (fade.cut?.[0] ?? 0) + depthAt(clip, side, frame);
    return fade.length > 0 ? fadeCurve(passed / uncutFadeLength(fade), fade.curve) : 1;
  });
  for (const { start, end, silent, full, curve } of rendered.overlapFades ?? []) {
    if (start <= inside && end > inside) gains.push(fadeCurve((frame - silent) / (full - silent), curve));
  }
  return gains.reduce((product, gain) => product * gain);
}

/**
 * Converts an overlap fade to a fade at an edge of a clip. Null: it doesn't cover the whole way from that edge to its
 * full level.
 */
function asEdgeFade(
  { start, end, silent, full, curve }: OverlapFade,
  clip: Clip,
  edge: ClipEdge,
): EdgeFade | null {
  const [from, to, ...ends] = [silent, full, start, end].map((frame) => depthAt(clip, edge, frame));
  const isWholeFade = from < to && Math.min(...ends) === 0 && Math.max(...ends) === Math.min(to, clip.length);
  return isWholeFade ? { from, to, curve } : null;
}

/** One pass through the source. */
export interface LoopPiece {
  readonly start: number;
  /** In the source. */
  readonly offset: number;
  readonly length: number;
}

/** Limits the memory for loops of very short sources. */
const maxPasses = 100_000;

/** The parts of the source that play in a part of a clip: repeated if it loops, else up to the end of the source. */
export function loopPieces(
  clip: Pick<Clip, 'start' | 'offset' | 'loop'>,
  start: number,
  end: number,
  sourceLength: number,
  maxPieces = maxPasses,
): LoopPiece[] {
  const from = clip.offset + (start - clip.start);
  if (!clip.loop || sourceLength <= 0) {
    const length = Math.min(end - start, sourceLength - from);
    return length > 0 ? [{ start, offset: from, length }] : [];
  }
  const pieces: LoopPiece[] = [];
  for (let frame = start; frame < end && pieces.length < maxPieces; ) {
    const offset = (clip.offset + (frame - clip.start)) % sourceLength;
    const length = Math.min(end - frame, sourceLength - offset);
    pieces.push({ start: frame, offset, length });
    frame += length;
  }
  return pieces;
}
