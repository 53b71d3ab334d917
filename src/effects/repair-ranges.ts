import type { FrameSpan } from '../core/frame-spans';
import type { DetectedRange } from './detections';
import { pieceFrames } from './pieces';

/** A part of the audio with problems so close that each lies in what is read around the next. */
export interface RepairRange {
  readonly from: number;
  readonly to: number;
  readonly problems: readonly DetectedRange[];
  /** What is written, in order and apart from each other. */
  readonly spans: readonly FrameSpan[];
}

/**
 * Gathers problems whose `context` overlaps. Those that follow each other without end are parted now and then, so that no
 * range holds too much.
 */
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
