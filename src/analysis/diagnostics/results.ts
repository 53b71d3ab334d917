import type { AudioDocument } from '../../audio/audio-document';
import type { AudioState } from '../../audio/state';
import { dbToGain } from '../../core/ui/decibels';
import type { ClickSearchValues } from '../../effects/clicks';
import type { EffectValues } from '../../effects/params';
import type { FrameSpan } from '../../effects/silence';
import type { Diagnostic } from './diagnostic-list';
import { markProblems } from './mark';
import { type DiagnosticProblem, shiftRemainingProblems } from './problems';
import { type DeclipValues, declickProblems, declipProblems } from './repair';
import type { DiagnosticsJob } from './runner';
import type { DiagnosticScanResult } from './scan';
import { deleteSilences } from './silences';

/** What was found in a file, and what for. It goes along with the changes that are made from it. */
export interface FoundProblems extends DiagnosticScanResult {
  readonly document: AudioDocument;
  /** What the problems are places in. */
  readonly state: AudioState;
  readonly diagnostic: Diagnostic;
  /** As they were when the scan began. */
  readonly values: EffectValues;
  /** The frames that were scanned. */
  readonly range: FrameSpan;
  /** What the last change took out of the file, as it was before. */
  readonly removed?: readonly FrameSpan[];
}

/** Repairs, deletes or marks some of the problems. Answers with the new state and what is left to do in it. */
export async function actOnProblems(
  found: FoundProblems,
  chosen: readonly DiagnosticProblem[],
  job: DiagnosticsJob,
): Promise<FoundProblems> {
  const { state, values, range, info, diagnostic } = found;
  const ids = new Set(chosen.map(({ id }) => id));
  const others = found.problems.filter(({ id }) => !ids.has(id));
  switch (diagnostic.id) {
    case 'declicker': {
      const repaired = await declickProblems(state, chosen, values as unknown as ClickSearchValues, job);
      return { ...found, state: repaired, problems: others };
    }
    case 'declipper': {
      const settings = values as unknown as DeclipValues;
      const { gain } = settings;
      const repaired = await declipProblems(state, chosen, settings, info.level!, range, job);
      // The range is lowered once. What is left lies lower by now, and is looked for there.
      return {
        ...found,
        state: repaired,
        values: { ...values, gain: 0 },
        info: { ...info, level: info.level! * dbToGain(gain) },
        problems: others.map((problem) => ({ ...problem, level: problem.level + gain })),
      };
    }
    case 'deleteSilence': {
      const { state: shorter, removed } = deleteSilences(state, chosen, Number(values.keep));
      const left = shiftRemainingProblems(found.problems, removed, ids);
      return { ...found, state: shorter, problems: left, removed };
    }
    case 'markAudio':
      return markFound(found, chosen, 'Audio');
  }
}

/** Adds a marker for each of some problems, and notes that they have one. */
export function markFound(
  found: FoundProblems,
  chosen: readonly DiagnosticProblem[],
  prefix: string,
): FoundProblems {
  const ids = new Set(chosen.map(({ id }) => id));
  return {
    ...found,
    removed: [],
    state: markProblems(found.state, chosen, prefix),
    problems: found.problems.map((problem) => (ids.has(problem.id) ? { ...problem, marked: true } : problem)),
  };
}
