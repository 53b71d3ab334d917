import { clamp, roundTo } from '../../core/numbers';
import type { TransferPoint } from '../../effects/params';

/** A segment of a transfer curve between two points. */
export interface TransferSegment {
  /** The change of the input level per dB of output. */
  readonly ratio: number;
  readonly type: 'Neutral' | 'Limiter' | 'Compressor' | 'Expander';
  /** The input levels of the segment, such as "Above -20.00 dB". */
  readonly threshold: string;
}

function sortByInput(points: readonly TransferPoint[]): TransferPoint[] {
  return points.toSorted((a, b) => a.x - b.x);
}

/** The segments between the points, from the loudest down. */
export function transferSegments(points: readonly TransferPoint[]): TransferSegment[] {
  const sorted = sortByInput(points);
  const segments = sorted.slice(1).map((b, i): TransferSegment => {
    const a = sorted[i];
    const slope = b.x - a.x > 1e-6 ? (b.y - a.y) / (b.x - a.x) : 1;
    const highest = i === sorted.length - 2;
    return {
      ratio: slope > 1e-6 ? 1 / slope : Number.POSITIVE_INFINITY,
      type: segmentType(slope),
      threshold: highest ? `Above ${a.x.toFixed(2)} dB` : `Below ${b.x.toFixed(2)} dB`,
    };
  });
  return segments.reverse();
}

function segmentType(slope: number): TransferSegment['type'] {
  if (Math.abs(slope - 1) <= 0.01) return 'Neutral';
  if (slope <= 0.001) return 'Limiter';
  return slope < 1 ? 'Compressor' : 'Expander';
}

/** "2.99:1", "1:2.00", "inf:1" */
export function formatRatio(ratio: number): string {
  if (!Number.isFinite(ratio)) return 'inf:1';
  return ratio >= 1 ? `${ratio.toFixed(2)}:1` : `1:${(1 / ratio).toFixed(2)}`;
}

/** Adds a point in the middle of the longest segment. */
export function addTransferPoint(points: readonly TransferPoint[]): TransferPoint[] {
  const sorted = sortByInput(points);
  const gaps = sorted.slice(1).map(({ x }, i) => x - sorted[i].x);
  const after = gaps.indexOf(Math.max(...gaps));
  const [a, b] = [sorted[after], sorted[after + 1]];
  return sorted.toSpliced(after + 1, 0, { x: roundTo((a.x + b.x) / 2, 1), y: roundTo((a.y + b.y) / 2, 1) });
}

/** Removes an inner point: that at `index`, or else the last one. */
export function removeTransferPoint(points: readonly TransferPoint[], index: number): TransferPoint[] {
  const last = points.length - 2;
  return sortByInput(points).toSpliced(index > 0 && index < last ? index : last, 1);
}

/** Calculates the inverse of a curve, which turns a compressor into an expander. */
export function invertTransferCurve(points: readonly TransferPoint[], min = -100, max = 0): TransferPoint[] {
  const swapped = points.map(({ x, y }) => ({ x: y, y: x })).sort((a, b) => a.x - b.x || a.y - b.y);
  const inverted: TransferPoint[] = [];
  for (const { x, y } of swapped) {
    const before = inverted.at(-1);
    inverted.push({ x: before && x <= before.x ? roundTo(before.x + 0.1, 1) : x, y });
  }
  const first = inverted.at(0);
  const last = inverted.at(-1);
  if (!first || !last) {
    return [min, max].map((level) => ({ x: level, y: level }));
  }
  // Extends the curve with the gain at its ends.
  if (first.x > min) inverted.unshift({ x: min, y: Math.max(min, roundTo(first.y - (first.x - min), 1)) });
  if (last.x < max) inverted.push({ x: max, y: Math.min(max, roundTo(last.y + (max - last.x), 1)) });
  return inverted.filter(({ x }) => x <= max).map(({ x, y }) => ({ x, y: clamp(y, min, max) }));
}
