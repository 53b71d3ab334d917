import type { MixEnvelopePoint } from './graph';

/**
 * An envelope's value at `t`: straight lines between its points, its end values beyond them, and `initial`
 * where it has none. At a step the later point counts.
 */
export function envelopeAt(points: readonly MixEnvelopePoint[] | undefined, t: number, initial = 1): number {
  if (!points?.length) return initial;
  let low = 0;
  let high = points.length - 1;
  if (t <= points[low].t) return points[low].v;
  if (t >= points[high].t) return points[high].v;
  while (high - low > 1) {
    const middle = (low + high) >> 1;
    if (points[middle].t <= t) low = middle;
    else high = middle;
  }
  const from = points[low];
  const to = points[high];
  return from.v + ((to.v - from.v) * (t - from.t)) / (to.t - from.t || 1);
}
