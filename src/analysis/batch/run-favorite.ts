import { type AudioState, stateLength } from '../../audio/state';
import { UserError } from '../../core/command';
import type { Favorite } from '../../effect-ui/favorites/favorite';
import {
  type BatchOptions,
  batchStepsProblem,
  runBatchSteps,
} from '../../effect-ui/favorites/run-batch-steps';
import { getEffect } from '../../effects/registry';

/**
 * The editor commands that can process a whole file. Others need a selection, which only the steps of recorded
 * favorites have.
 */
const batchCommandRunners: ReadonlySet<string> = new Set([
  'fx.normalizePeak',
  'fx.fadeIn',
  'fx.fadeOut',
  'fx.toMono',
  'fx.toStereo',
]);

/** Returns the reason why a favorite can't run in a batch, or an empty string. */
export function favoriteBatchProblem(favorite: Favorite | null): string {
  if (!favorite) return '';
  const { action } = favorite;
  if (action.type === 'effect') return getEffect(action.effect) ? '' : 'This effect is not available.';
  if (action.type === 'command') {
    const canRun = batchCommandRunners.has(action.command);
    return canRun ? '' : 'This favorite runs an editor command that Batch Process cannot run.';
  }
  return action.steps.length > 0 ? batchStepsProblem(action.steps) : 'This favorite is damaged.';
}

/** Applies a favorite to the whole audio. Null changes nothing. */
export async function runFavoriteOnState(
  favorite: Favorite | null,
  state: AudioState,
  options: BatchOptions = {},
): Promise<AudioState> {
  if (!favorite) return state;
  const problem = favoriteBatchProblem(favorite);
  if (problem) throw new UserError(problem);
  const { action } = favorite;
  if (action.type === 'sequence') return runBatchSteps(action.steps, state, options);
  if (action.type === 'effect' && stateLength(state) === 0) throw new UserError('The file has no audio.');
  return runBatchSteps([{ ...action, select: null }], state, options);
}
