import type { FrameSpan } from '../../core/frame-spans';
import type { DetectedRange } from '../../effects/detections';

export type ProblemKind = 'click' | 'clip' | 'silence' | 'audio';

/** What a scan has found in one place, in one channel or several, in frames of the document. */
export interface DiagnosticProblem extends DetectedRange {
  /** The kind and a number, in the order of the places. */
  readonly id: string;
  readonly kind: ProblemKind;
  /** There is a marker for it. */
  readonly marked?: boolean;
}

/** Numbers what was found. */
export function listProblems(places: readonly DetectedRange[], kind: ProblemKind): DiagnosticProblem[] {
  return places.map((place, index) => ({ id: `${kind}${index + 1}`, kind, ...place }));
}

/** The problems that were not acted on, where they lie once these ranges are gone. Both are in ascending order. */
export function shiftRemainingProblems(
  problems: readonly DiagnosticProblem[],
  removed: readonly FrameSpan[],
  actedOn: ReadonlySet<string>,
): DiagnosticProblem[] {
  let next = 0;
  let shift = 0;
  return problems.flatMap((problem) => {
    if (actedOn.has(problem.id)) return [];
    for (; next < removed.length && removed[next][1] <= problem.start; next++) {
      shift += removed[next][1] - removed[next][0];
    }
    return [{ ...problem, start: problem.start - shift, end: problem.end - shift }];
  });
}

/** Where a frame lies once these ranges are gone. */
export function frameAfterRemoval(frame: number, removed: readonly FrameSpan[]): number {
  return removed.reduce((at, [from, to]) => at - Math.max(0, Math.min(frame, to) - from), frame);
}
