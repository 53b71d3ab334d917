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

/** The results of a scan. Actions on them return updated results together with the new state of the file. */
export interface FoundProblems extends DiagnosticScanResult {
  readonly document: AudioDocument;
  /** The state that the positions of the problems refer to. */
  readonly state: AudioState;
  readonly diagnostic: Diagnostic;
  /** The values that were used for the scan. */
  readonly values: EffectValues;
  /** The frames that were scanned. */
  readonly range: FrameSpan;
  /** The number of problems at the end of the scan. */
  readonly count: number;
  /** The gain in dB that repairs have applied to the range. */
  readonly levelChange?: number;
  /** The ranges that the last action deleted, in positions before that. */
  readonly removed?: readonly FrameSpan[];
  /** The chosen problems that the last repair left unchanged. */
  readonly unrepaired?: readonly DiagnosticProblem[];
}

/**
 * Repairs, deletes or marks some of the problems. Returns the new state and the remaining problems. Clicks that look
 * like onsets are repaired only if they were `picked` from the list. Default: if not all problems are chosen.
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
      const parameters = { effect: diagnostic.id, values, search, range };
      const repaired = await repairFoundClicks(state, chosen, parameters, job);
      const skipped = chosen.filter((click) => !repaired.removed.has(click));
      const rebuilt = picked && skipped.length > 0 ? await rebuildClicks(repaired.state, skipped, job) : null;
      const isRemaining = (click: DiagnosticProblem) =>
        !repaired.removed.has(click) && !rebuilt?.removed.has(click);
      return {
        ...found,
        state: (rebuilt ?? repaired).state,
        problems: found.problems.filter(isRemaining),
        unrepaired: chosen.filter(isRemaining),
      };
    }
    case 'declipper': {
      const settings = normalizeValues(declipper, values);
      // The range gets its gain only once. The remaining problems are lowered along with it, and so is the level at
      // which they are detected.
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
      const remaining = shiftRemainingProblems(found.problems, removed, ids);
      return { ...found, state: shorter, problems: remaining, removed };
    }
    case 'markAudio':
      return markFound(found, chosen, 'Audio');
  }
}

/** Adds markers for some problems, and flags these as marked. */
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
