import type { FrameSpan } from '../core/frame-spans';
import type { DetectedRange } from './detections';
import { pieceFrames } from './pieces';

/** A part of the audio that contains several problems with overlapping context. */
export interface RepairRange {
  readonly from: number;
  readonly to: number;
  readonly problems: readonly DetectedRange[];
  /** The frames to write, ascending and disjoint. */
  readonly spans: readonly FrameSpan[];
}

/** Groups problems whose `context`, in frames on each side, overlaps. Long groups are split, to limit memory use. */
export function findRepairRanges(
  problems: readonly DetectedRange[],
  length: number,
  context: number,
): RepairRange[] {
  const ranges: {
    from: number;
    to: number;
    problems: DetectedRange[];
    spans: [start: number, end: number][];
  }[] = [];
  for (const problem of problems.toSorted((a, b) => a.start - b.start)) {
    const { start, end } = problem;
    const from = Math.max(0, start - context);
    const to = Math.min(length, end + context);
    const span: [number, number] = [start, end];
    const last = ranges.at(-1);
    const lastSpan = last?.spans.at(-1);
    if (last && lastSpan && span[0] <= lastSpan[1]) {
      last.problems.push(problem);
      lastSpan[1] = Math.max(lastSpan[1], span[1]);
      last.to = Math.max(last.to, to);
    } else if (last && from <= last.to && last.to - last.from < pieceFrames) {
      last.problems.push(problem);
      last.spans.push(span);
      last.to = to;
    } else {
      ranges.push({ from, to, problems: [problem], spans: [span] });
    }
  }
  return ranges;
}
