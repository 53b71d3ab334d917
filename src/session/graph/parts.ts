import type { FrameSpan } from '../../core/frame-spans';
import { WeakMemo } from '../../core/weak-memo';
import { fadeCurve } from '../../engine/mix/fade';
import type { Ramp } from '../../engine/mix/graph';
import { cutFade, wholeFade } from '../edits/fades';
import { type Layer, stackOf } from '../layers';
import { clipsOnTrack } from '../queries';
import {
  type Clip,
  type ClipEdge,
  type ClipFade,
  fadeFields,
  type SessionState,
  type Slope,
} from '../records';
import { depthAt, edges, frameAt, frameBehind } from '../slopes';

/** Where a clip is audible, and its fades. */
export interface ClipParts {
  readonly parts: readonly FrameSpan[];
  readonly fadeIn: ClipFade;
  readonly fadeOut: ClipFade;
  /** Further fades for clips above it. */
  readonly ramps?: readonly Ramp[];
}

const known = new WeakMemo<readonly Clip[], ReadonlyMap<string, ClipParts>>();

/**
 * What is audible of the clips of a track, for playback and for drawing. Muted clips have no entry. Computed once for
 * each list of clips.
 */
export function clipRenderParts(state: SessionState, trackId: string): ReadonlyMap<string, ClipParts> {
  const clips = clipsOnTrack(state, trackId);
  return known.get(clips, [state.autoCrossfade], () => {
    const { layers } = stackOf(state, trackId);
    const audible = clips.filter(({ mute }) => !mute);
    return new Map(audible.map((clip) => [clip.id, partsOf(clip, layers.get(clip.id))]));
  });
}

function partsOf(clip: Clip, layer: Layer | undefined): ClipParts {
  if (!layer) return { parts: [], fadeIn: clip.fadeIn, fadeOut: clip.fadeOut };
  const ramps = new Set(layer.ramps);
  // A fade at an edge counts as the clip's own, even if a clip above causes it: the clip's effects then come in with
  // it.
  const slopeAt = (edge: ClipEdge): Slope | null => {
    if (layer.slopes[edge]) return layer.slopes[edge];
    for (const ramp of ramps) {
      const slope = slopeBy(ramp, clip, edge);
      if (slope && ramps.delete(ramp)) return slope;
    }
    return null;
  };
  const fadeAt = (edge: ClipEdge): ClipFade => {
    const slope = slopeAt(edge);
    if (!slope) return { length: 0, curve: clip[fadeFields[edge]].curve };
    const { from, to, curve } = slope;
    return cutFade({ length: to - from, curve }, -from, clip.length);
  };
  const [fadeIn, fadeOut] = [fadeAt('in'), fadeAt('out')];
  return { parts: layer.parts, fadeIn, fadeOut, ramps: [...ramps] };
}

/** The gain that the fades and ramps of a clip have at one of its edges. */
export function fadedAt(clip: Clip, edge: ClipEdge, rendered: ClipParts): number {
  const [frame, inside] = [frameAt(clip, edge), frameBehind(clip, edge, 0)];
  const gains = edges.map((side) => {
    const fade = rendered[fadeFields[side]];
    const passed = (fade.cut?.[0] ?? 0) + depthAt(clip, side, frame);
    return fade.length > 0 ? fadeCurve(passed / wholeFade(fade), fade.curve) : 1;
  });
  for (const { start, end, silent, full, curve } of rendered.ramps ?? []) {
    if (start <= inside && end > inside) gains.push(fadeCurve((frame - silent) / (full - silent), curve));
  }
  return gains.reduce((product, gain) => product * gain);
}

/** A ramp as the fade at an edge. Null where it does not reach from that edge up to its full level. */
function slopeBy({ start, end, silent, full, curve }: Ramp, clip: Clip, edge: ClipEdge): Slope | null {
  const [from, to, ...ends] = [silent, full, start, end].map((frame) => depthAt(clip, edge, frame));
  const isAll = from < to && Math.min(...ends) === 0 && Math.max(...ends) === Math.min(to, clip.length);
  return isAll ? { from, to, curve } : null;
}

/** One pass through the source. */
export interface LoopPiece {
  readonly start: number;
  /** In the source. */
  readonly offset: number;
  readonly length: number;
}

/** More passes of a source than this are no loop that anyone hears as such. Its samples would fill the memory. */
const mostPasses = 100_000;

/** The parts of the source that play in a part of a clip: repeated if it loops, else up to the end of the source. */
export function loopPieces(
  clip: Pick<Clip, 'start' | 'offset' | 'loop'>,
  start: number,
  end: number,
  sourceLength: number,
  most = mostPasses,
): LoopPiece[] {
  const from = clip.offset + (start - clip.start);
  if (!clip.loop || sourceLength <= 0) {
    const length = Math.min(end - start, sourceLength - from);
    return length > 0 ? [{ start, offset: from, length }] : [];
  }
  const pieces: LoopPiece[] = [];
  for (let frame = start; frame < end && pieces.length < most; ) {
    const offset = (clip.offset + (frame - clip.start)) % sourceLength;
    const length = Math.min(end - frame, sourceLength - offset);
    pieces.push({ start: frame, offset, length });
    frame += length;
  }
  return pieces;
}
