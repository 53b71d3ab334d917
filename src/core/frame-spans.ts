/** Frames from `start` up to `end`, where there are many of them. */
export type FrameSpan = readonly [start: number, end: number];

/** What spans leave of the frames from `start` up to `end`. They may lie in any order, over each other and beyond. */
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
