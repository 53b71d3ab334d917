import type { FrameSpan } from '../core/frame-spans';
import { clipEnd } from './queries';
import { type Clip, type ClipEdge, type EdgeFade, fadeFields } from './records';

type Span = Pick<Clip, 'start' | 'length'>;

export const edges = ['in', 'out'] as const;

export const opposite = { in: 'out', out: 'in' } as const;

/** The position on the timeline that is `depth` frames inside an edge of a clip. */
export function frameAt(clip: Span, edge: ClipEdge, depth = 0): number {
  return edge === 'in' ? clip.start + depth : clipEnd(clip) - depth;
}

/**
 * The frame just inside the position that is `depth` frames from an edge. With a `depth` of -1, it is the frame next to
 * the clip.
 */
export function frameInside(clip: Span, edge: ClipEdge, depth: number): number {
  return frameAt(clip, edge, depth) - (edge === 'in' ? 0 : 1);
}

/** The range between two depths. */
export function spanBetween(clip: Span, edge: ClipEdge, from: number, to: number): FrameSpan {
  const [near, far] = [frameAt(clip, edge, from), frameAt(clip, edge, to)];
  return edge === 'in' ? [near, far] : [far, near];
}

/** The distance of a position from an edge of a clip, in frames. Positive: inside the clip. */
export function depthAt(clip: Span, edge: ClipEdge, frame: number): number {
  return edge === 'in' ? frame - clip.start : clipEnd(clip) - frame;
}

/** The position of an edge before the clip was cut. */
export function uncutEdge(clip: Clip, edge: ClipEdge): number {
  return frameAt(clip, edge, -(clip[fadeFields[edge]].beyond ?? 0));
}

/** The fade that is set at an edge of a clip. */
export function ownFade(clip: Clip, edge: ClipEdge): EdgeFade | null {
  const { length, curve, cut = [0, 0] } = clip[fadeFields[edge]];
  return length > 0 ? { from: -cut[0], to: length + cut[1], curve } : null;
}

export function isSameFade(one: EdgeFade | null, other: EdgeFade | null): boolean {
  if (!one || !other) return one === other;
  return (
    one.from === other.from && one.to === other.to && one.curve === other.curve && one.over === other.over
  );
}

/** Whether a fade is a crossfade with a lower clip, and not from or to silence. */
export function isCrossfade(fade: EdgeFade | null): fade is EdgeFade & { readonly over: number } {
  return fade?.over !== undefined;
}
