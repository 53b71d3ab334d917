import { clamp } from '../core/numbers';
import type { RangePoint } from './params';

/** The range of a point's value. */
interface PointRange {
  readonly min?: number;
  readonly max?: number;
}

/** The minimum distance between points. */
const minGap = 0.001;

/** Clamps and sorts the points, and makes them span the whole range from 0 to 1. */
export function normalizeEnvelopeParam(
  points: readonly RangePoint[],
  { min, max }: PointRange = {},
): RangePoint[] {
  const inside = points
    .map(({ t, v }) => ({ t: clamp(t, 0, 1), v: clamp(v, min, max) }))
    .sort((a, b) => a.t - b.t);
  const [first = { v: clamp(0, min, max) }] = inside;
  if (inside.length < 2) {
    return [
      { t: 0, v: first.v },
      { t: 1, v: first.v },
    ];
  }
  return inside.map((point, i) =>
    i === 0 ? { ...point, t: 0 } : i === inside.length - 1 ? { ...point, t: 1 } : point,
  );
}

/** Adds a point, by default on the curve. If another one is too close, returns the same points and an index of -1. */
export function insertEnvelopeParamPoint(
  points: readonly RangePoint[],
  t: number,
  value?: number,
): { points: readonly RangePoint[]; index: number } {
  const at = clamp(t, minGap, 1 - minGap);
  const next = points.findIndex((point) => point.t > at);
  const index = clamp(next < 0 ? points.length : next, 1, points.length - 1);
  const tooNear = (other?: RangePoint) => other !== undefined && Math.abs(other.t - at) < minGap - 1e-12;
  if (tooNear(points[index - 1]) || tooNear(points[index])) return { points, index: -1 };
  return {
    points: points.toSpliced(index, 0, { t: at, v: value ?? normalizedEnvelopeAt(points, at) }),
    index,
  };
}

/** Moves a point. Both ends keep their time, and other points can't pass their neighbours. */
export function moveEnvelopeParamPoint(
  points: readonly RangePoint[],
  index: number,
  t: number,
  value: number,
  { min, max }: PointRange = {},
): RangePoint[] {
  const last = points.length - 1;
  const inner = () => clamp(t, points[index - 1].t + minGap, points[index + 1].t - minGap);
  const at = index === 0 ? 0 : index === last ? 1 : inner();
  return points.with(index, { t: at, v: clamp(value, min, max) });
}

/** Deletes a point. Both ends stay. */
export function deleteEnvelopeParamPoint(
  points: readonly RangePoint[],
  index: number,
): readonly RangePoint[] {
  return index > 0 && index < points.length - 1 ? points.toSpliced(index, 1) : points;
}

/** Raised cosine interpolation between two points. */
const ease = (share: number) => 0.5 - 0.5 * Math.cos(Math.PI * share);

/** Interpolates ascending points at `t`: linearly, or with a raised cosine if `smooth`. */
export function normalizedEnvelopeAt(points: readonly RangePoint[], t: number, smooth = false): number {
  const last = points.at(-1);
  if (!last || t >= last.t) return last?.v ?? 0;
  const next = points.findIndex((point) => point.t >= t);
  if (next <= 0) return points[0].v;
  const from = points[next - 1];
  const to = points[next];
  const share = (t - from.t) / (to.t - from.t);
  return from.v + (to.v - from.v) * (smooth ? ease(share) : share);
}

/** Samples the curve at `count` evenly spaced positions from 0 to 1. */
export function resamplePoints(
  points: readonly RangePoint[],
  count: number,
  { smooth = false, map = (value: number) => value } = {},
): Float32Array<ArrayBuffer> {
  return Float32Array.from({ length: count }, (_, i) =>
    map(normalizedEnvelopeAt(points, count === 1 ? 0 : i / (count - 1), smooth)),
  );
}

/** Approximates the raised cosine with an error below 0.1 % of the difference between two points. */
const linesPerSegment = 32;

/** Approximates raised cosine interpolation with additional points, for code that interpolates linearly. */
export function easedPoints(points: readonly RangePoint[]): RangePoint[] {
  return points.flatMap((from, i) => {
    const to = points[i + 1];
    if (!to || to.t <= from.t || to.v === from.v) return [from];
    return Array.from({ length: linesPerSegment }, (_, step) => {
      const share = step / linesPerSegment;
      return { t: from.t + (to.t - from.t) * share, v: from.v + (to.v - from.v) * ease(share) };
    });
  });
}
