import type { FrameSpan } from '../effects/silence';

/** What cuts leave of the frames from `start` up to `end`. */
export function subtractIntervals(start: number, end: number, cuts: readonly FrameSpan[]): FrameSpan[] {
  const pieces: FrameSpan[] = [];
  let from = start;
  for (const [first, last] of cuts.toSorted((a, b) => a[0] - b[0])) {
    if (first >= end) break;
    if (first > from) pieces.push([from, first]);
    from = Math.max(from, last);
  }
  if (from < end) pieces.push([from, end]);
  return pieces;
}
