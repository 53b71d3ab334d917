/** Frames from `start` up to `end`. A more compact form of `FrameRange` for long lists. */
export type FrameSpan = readonly [start: number, end: number];

/** The parts of a range that no span covers. Spans may be unsorted, overlap, and exceed the range. */
export function gapsBetween(spans: readonly FrameSpan[], [start, end]: FrameSpan): FrameSpan[] {
  const gaps: FrameSpan[] = [];
  let from = start;
  for (const [first, last] of spans.toSorted((a, b) => a[0] - b[0])) {
    if (first >= end) break;
    if (first > from) gaps.push([from, first]);
    from = Math.max(from, last);
  }
  if (from < end) gaps.push([from, end]);
  return gaps;
}
