import type { AudioState } from '../../audio/state';
import { twoDigits } from '../../core/numbers';
import { addEffectMarkers } from '../../effects/apply/splice';
import type { DiagnosticProblem } from './problems';

/** Adds a range marker for each problem. Numbering continues from the count of existing markers. */
export function markProblems(
  state: AudioState,
  problems: readonly DiagnosticProblem[],
  prefix = 'Audio',
): AudioState {
  const { length } = state.markers;
  const markers = problems.map(({ start, end }, i) => ({
    start,
    duration: Math.max(1, end - start),
    name: `${prefix} ${twoDigits(length + i + 1)}`,
    type: 'cue' as const,
  }));
  return addEffectMarkers(state, 0, markers);
}
