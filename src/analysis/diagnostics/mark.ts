import type { AudioState } from '../../audio/state';
import { twoDigits } from '../../core/numbers';
import { addEffectMarkers } from '../../effects/apply/splice';
import type { DiagnosticProblem } from './problems';

/** Adds a marker over each problem. Their numbers go on from how many markers there are. */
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
