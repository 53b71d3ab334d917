import { countBelow } from '../../core/count-below';
import type { FrameSpan } from '../../effects/silence';

export type ProblemKind = 'click' | 'clip' | 'silence' | 'audio';

/** What a scan has found in one place, in one channel or several. */
export interface DiagnosticProblem {
  /** The kind and a number, in the order of the places. */
  readonly id: string;
  /** Frames of the document. */
  readonly start: number;
  readonly end: number;
  /** Indices, ascending. */
  readonly channels: readonly number[];
  /**
   * Of a click, how far it stands out: as a multiple of what the DeClicker asks for, or as a strength on the scale of the
   * Click/Pop Eliminator. Of anything else the level in dB.
   */
  readonly level: number;
  readonly kind: ProblemKind;
  /** The level around a click that the Click/Pop Eliminator has found, in dB. */
  readonly db?: number;
  /** Samples of such a click itself. */
  readonly core?: number;
  /** There is a marker for it. */
  readonly marked?: boolean;
}

/** One detection in one channel. */
export interface Hit extends Pick<DiagnosticProblem, 'start' | 'end' | 'level' | 'db' | 'core'> {
  readonly channel: number;
}

type Gathered = { -readonly [Key in keyof DiagnosticProblem]: DiagnosticProblem[Key] };

/** Hits that overlap or touch are one problem, whatever their channels. It takes the highest of each measure. */
export function mergeProblems(hits: readonly Hit[], kind: ProblemKind): DiagnosticProblem[] {
  const problems: Gathered[] = [];
  for (const { channel, ...hit } of hits.toSorted((a, b) => a.start - b.start || a.channel - b.channel)) {
    const last = problems.at(-1);
    if (!last || hit.start > last.end) {
      problems.push({ id: `${kind}${problems.length + 1}`, kind, channels: [channel], ...hit });
      continue;
    }
    last.end = Math.max(last.end, hit.end);
    last.level = Math.max(last.level, hit.level);
    if (hit.db !== undefined) last.db = Math.max(last.db!, hit.db);
    if (hit.core !== undefined) last.core = Math.max(last.core!, hit.core);
    if (!last.channels.includes(channel)) last.channels = [...last.channels, channel].sort((a, b) => a - b);
  }
  return problems;
}

/** Finds the problem that a place touches or overlaps. They are in order and apart from each other. */
export function findTouched(
  problems: readonly DiagnosticProblem[],
): (place: Pick<DiagnosticProblem, 'start' | 'end'>) => DiagnosticProblem | undefined {
  const ends = problems.map(({ end }) => end);
  return ({ start, end }) => {
    const next = problems[countBelow(ends, start)];
    return next && next.start <= end ? next : undefined;
  };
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
