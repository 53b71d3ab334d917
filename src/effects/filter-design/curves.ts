import type { CurvePoint, TransferPoint } from '../params';

/** Interpolates a drawn curve at a frequency, linearly over log frequency or frequency. */
export function curveGainAt(points: readonly CurvePoint[], frequency: number, logarithmic = true): number {
  const finite = points.every(({ f, g }) => Number.isFinite(f) && Number.isFinite(g))
    ? points
    : points.filter(({ f, g }) => Number.isFinite(f) && Number.isFinite(g));
  const sorted = sortedBy(finite, ({ f }) => f);
  if (sorted.length === 0) return 0;
  const next = sorted.findIndex(({ f }) => f >= frequency);
  if (next <= 0) return next === 0 ? sorted[0].g : sorted[sorted.length - 1].g;
  const from = sorted[next - 1];
  const to = sorted[next];
  const share =
    logarithmic && from.f > 0
      ? Math.log(frequency / from.f) / Math.max(Math.log(to.f / from.f), 1e-9)
      : (frequency - from.f) / Math.max(to.f - from.f, 1e-9);
  return from.g + (to.g - from.g) * Math.min(1, Math.max(0, share));
}

/** Interpolates a transfer curve linearly, and extrapolates it beyond its ends. */
export function linearTransferAt(points: readonly TransferPoint[], x: number): number {
  const sorted = sortedBy(points, (point) => point.x);
  if (sorted.length === 0) return x;
  const first = sorted[0];
  if (sorted.length === 1 || x <= first.x) return x + first.y - first.x;
  const found = sorted.findIndex((point, i) => i > 0 && point.x >= x);
  const end = found < 0 ? sorted.length - 1 : found;
  const from = sorted[end - 1];
  const to = sorted[end];
  if (to.x - from.x < 1e-6) return to.y;
  return from.y + ((to.y - from.y) * (x - from.x)) / (to.x - from.x);
}

/** Interpolates a transfer curve smoothly and without overshoot: monotone cubic interpolation (Fritsch and Carlson). */
export function monotoneCurveAt(points: readonly TransferPoint[], x: number): number {
  const sorted = sortedBy(points, (point) => point.x);
  const distinct = sorted.filter((point, i) => i === 0 || point.x - sorted[i - 1].x > 1e-6);
  const last = distinct.length - 1;
  if (last < 2 || x <= distinct[0].x || x >= distinct[last].x) return linearTransferAt(points, x);
  const k = distinct.findIndex((point) => point.x >= x) - 1;
  const tangents = monotoneTangents(distinct);
  return cubicAt(distinct[k], distinct[k + 1], tangents[k], tangents[k + 1], x);
}

/** Cubic Hermite interpolation between two points with given tangents. */
export function cubicAt(
  from: TransferPoint,
  to: TransferPoint,
  fromTangent: number,
  toTangent: number,
  x: number,
): number {
  const width = to.x - from.x;
  const u = (x - from.x) / width;
  const u2 = u * u;
  const u3 = u2 * u;
  return (
    (2 * u3 - 3 * u2 + 1) * from.y +
    (u3 - 2 * u2 + u) * width * fromTangent +
    (-2 * u3 + 3 * u2) * to.y +
    (u3 - u2) * width * toTangent
  );
}

/** The tangents of a monotone cubic interpolation (Fritsch and Carlson). */
export function monotoneTangents(points: readonly TransferPoint[]): number[] {
  const last = points.length - 1;
  const slopes = points
    .slice(1)
    .map((point, k) => (point.y - points[k].y) / Math.max(1e-9, point.x - points[k].x));
  const tangents = points.map((_, k) => {
    if (k === 0) return slopes[0];
    if (k === last) return slopes[last - 1];
    return slopes[k - 1] * slopes[k] <= 0 ? 0 : (slopes[k - 1] + slopes[k]) / 2;
  });
  slopes.forEach((slope, k) => {
    if (slope === 0) {
      tangents[k] = tangents[k + 1] = 0;
      return;
    }
    const steepness = Math.hypot(tangents[k] / slope, tangents[k + 1] / slope);
    if (steepness <= 3) return;
    tangents[k] *= 3 / steepness;
    tangents[k + 1] *= 3 / steepness;
  });
  return tangents;
}

/** Sorts points only if needed, since graphs evaluate a curve hundreds of times. */
function sortedBy<Point>(points: readonly Point[], positionOf: (point: Point) => number): readonly Point[] {
  const sorted = points.every((point, i) => i === 0 || positionOf(points[i - 1]) <= positionOf(point));
  return sorted ? points : points.toSorted((a, b) => positionOf(a) - positionOf(b));
}
