import type { AudioDocument } from '../../audio/audio-document';
import type { AudioState } from '../../audio/state';
import { dbToGain } from '../../core/decibels';
import type { FrameSpan } from '../../core/frame-spans';
import { declicker } from '../../effects/catalogue/click-repair';
import { declipper } from '../../effects/catalogue/declipper';
import { deleteSilence } from '../../effects/catalogue/silence';
import { declickerSearch } from '../../effects/declick/click-search';
import type { EffectValues } from '../../effects/params';
import { normalizeValues } from '../../effects/values';
import type { Diagnostic } from './diagnostic-list';
import { rebuildClicks, repairFoundClicks } from './found-clicks';
import { markProblems } from './mark';
import { type DiagnosticProblem, shiftRemainingProblems } from './problems';
import { declipProblems } from './repair';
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
  /** How many problems the scan has found. */
  readonly count: number;
  /** By how many decibels repairs have changed the level of the range. */
  readonly levelChange?: number;
  /** What the last change took out of the file, as it was before. */
  readonly removed?: readonly FrameSpan[];
  /** What the last repair has left, out of what was chosen. */
  readonly unrepaired?: readonly DiagnosticProblem[];
}

/**
 * Repairs, deletes or marks some of the problems. Returns the new state and the remaining problems. Clicks that look like
 * onsets are repaired only if they were `picked` from the list. Default: if not all problems are chosen.
 */
export async function actOnProblems(
  found: FoundProblems,
  chosen: readonly DiagnosticProblem[],
  { picked = chosen.length < found.problems.length, ...job }: DiagnosticsJob & { picked?: boolean },
): Promise<FoundProblems> {
  const { state, values, range, info, diagnostic } = found;
  const ids = new Set(chosen.map(({ id }) => id));
  const others = found.problems.filter(({ id }) => !ids.has(id));
  switch (diagnostic.id) {
    case 'declicker': {
      const search = declickerSearch(normalizeValues(declicker, values));
      const how = { effect: diagnostic.id, values, search, range };
      const repaired = await repairFoundClicks(state, chosen, how, job);
      const onsets = chosen.filter((click) => !repaired.removed.has(click));
      const rebuilt = picked && onsets.length > 0 ? await rebuildClicks(repaired.state, onsets, job) : null;
      const isLeft = (click: DiagnosticProblem) =>
        !repaired.removed.has(click) && !rebuilt?.removed.has(click);
      return {
        ...found,
        state: (rebuilt ?? repaired).state,
        problems: found.problems.filter(isLeft),
        unrepaired: chosen.filter(isLeft),
      };
    }
    case 'declipper': {
      const settings = normalizeValues(declipper, values);
      // The range is lowered by the gain once. What is left lies lower by now, and is looked for there.
      const previousChange = found.levelChange ?? 0;
      const options = { ...job, previousChange };
      const repaired = await declipProblems(state, chosen, settings, info.level!, range, options);
      const { change } = repaired;
      return {
        ...found,
        state: repaired.state,
        levelChange: previousChange + change,
        info: { ...info, level: info.level! * dbToGain(change) },
        problems: others.map((problem) => ({ ...problem, level: problem.level + change })),
      };
    }
    case 'deleteSilence': {
      const { state: shorter, removed } = deleteSilences(
        state,
        chosen,
        normalizeValues(deleteSilence, values).keep,
      );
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
