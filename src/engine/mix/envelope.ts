import type { MixEnvelopePoint } from './graph';

/** Envelope points as pairs of frame and value, sorted by frame. */
export type Envelope = Float64Array;

export function packEnvelope(points: readonly MixEnvelopePoint[]): Envelope {
  return Float64Array.from(points.flatMap(({ t, v }) => [t, v]));
}

/**
 * The value at a frame, found by binary search and interpolated linearly. Beyond the ends, the end values hold; without
 * points, `initial`. Of two points at one frame, the later one counts. `start` and `end` select one of several
 * envelopes in an array.
 */
export function envelopeAt(
  points: Envelope | undefined,
  frame: number,
  initial = 1,
  start = 0,
  end = points?.length ?? 0,
): number {
  if (!points || end <= start) return initial;
  let low = start;
  let high = end - 2;
  if (frame <= points[low]) return points[low + 1];
  if (frame >= points[high]) return points[high + 1];
  while (high - low > 2) {
    const middle = low + (((high - low) >> 2) << 1);
    if (points[middle] <= frame) low = middle;
    else high = middle;
  }
  const span = points[high] - points[low] || 1;
  return points[low + 1] + ((points[high + 1] - points[low + 1]) * (frame - points[low])) / span;
}
