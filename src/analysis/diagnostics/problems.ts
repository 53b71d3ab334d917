import type { FrameSpan } from '../../core/frame-spans';
import type { DetectedRange } from '../../effects/detections';

export type ProblemKind = 'click' | 'clip' | 'silence' | 'audio';

/** A detected problem: a range of the document, in one or several channels. */
export interface DiagnosticProblem extends DetectedRange {
  /** The kind and a number, such as "click1", in the order of time. */
  readonly id: string;
  readonly kind: ProblemKind;
  /** Whether it has a marker. */
  readonly marked?: boolean;
}

/** Converts detected ranges to numbered problems. */
export function listProblems(places: readonly DetectedRange[], kind: ProblemKind): DiagnosticProblem[] {
  return places.map((place, index) => ({ id: `${kind}${index + 1}`, kind, ...place }));
}

/** The remaining problems after ranges have been deleted, at their new positions. Both lists are in ascending order. */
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

/** The position of a frame after these ranges have been deleted. */
export function frameAfterRemoval(frame: number, removed: readonly FrameSpan[]): number {
  return removed.reduce((at, [from, to]) => at - Math.max(0, Math.min(frame, to) - from), frame);
}
