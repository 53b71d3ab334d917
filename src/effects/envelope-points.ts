import { clamp } from '../core/numbers';
import type { RangePoint } from './params';

/** The values that points may take. */
interface PointRange {
  readonly min?: number;
  readonly max?: number;
}

/** Points stay this far apart. */
const minGap = 0.001;

/** An envelope over the whole range: its first point at 0 and its last at 1. */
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

/** Adds a point, by default on the curve. Where another one is too near, nothing changes and the index is -1. */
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

/** The ends move up and down only, and other points not past their neighbours. */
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

/** The ends stay. */
export function deleteEnvelopeParamPoint(
  points: readonly RangePoint[],
  index: number,
): readonly RangePoint[] {
  return index > 0 && index < points.length - 1 ? points.toSpliced(index, 1) : points;
}

/** How far the way to the next point has come where a curve eases from point to point. */
const ease = (share: number) => 0.5 - 0.5 * Math.cos(Math.PI * share);

/** The value at `t` of points in order. `smooth` eases from each point to the next. */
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

/** The curve through the points at `count` places from 0 to 1. */
export function resamplePoints(
  points: readonly RangePoint[],
  count: number,
  { smooth = false, map = (value: number) => value } = {},
): Float32Array<ArrayBuffer> {
  return Float32Array.from({ length: count }, (_, i) =>
    map(normalizedEnvelopeAt(points, count === 1 ? 0 : i / (count - 1), smooth)),
  );
}

/** So many lines from point to point stray from the curve by less than a thousandth of the way. */
const linesPerSegment = 32;

/** The curve that eases from each point to the next, for whatever follows points in straight lines. */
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
