import { type AudioState, stateLength } from '../../audio/state';
import { UserError } from '../../core/command';
import { startCheckpoints } from '../../core/pacing';
import { renderEffect } from '../../effects/apply/render-effect';
import type { EffectDocument } from '../../effects/definition';
import { getEffect } from '../../effects/registry';
import { normalizeValues } from '../../effects/values';
import { batchCommands } from './batch-commands';
import { type FavoriteStep, resolveStepSelection } from './favorite';

export interface BatchOptions {
  readonly signal?: AbortSignal;
  onProgress?(fraction: number): void;
  /** What restoration effects have learned. */
  readonly doc?: EffectDocument | null;
}

/** Why these steps cannot run on a file that is not open; empty when they can. */
export function batchStepsProblem(steps: readonly FavoriteStep[]): string {
  for (const step of steps) {
    if (step.type === 'effect' && !getEffect(step.effect)) return 'An effect it uses is not available.';
    if (step.type === 'command' && !batchCommands.get(step.command)?.run) {
      return 'It uses an editor command that Batch Process cannot run.';
    }
  }
  return '';
}

/** Runs steps on a state without a document. The selection travels from step to step. */
export async function runBatchSteps(
  steps: readonly FavoriteStep[],
  start: AudioState,
  { signal = new AbortController().signal, onProgress, doc = null }: BatchOptions = {},
): Promise<AudioState> {
  const problem = batchStepsProblem(steps);
  if (problem) throw new UserError(problem);
  let state = start;
  let range: readonly [number, number] | null = null;
  for (const [index, step] of steps.entries()) {
    const report = (fraction: number) => onProgress?.((index + fraction) / steps.length);
    const length = stateLength(state);
    range = resolveStepSelection(step.select, length, state.sampleRate) ?? range;
    const selected = range && range[1] > range[0] ? range : null;
    const [from, to] = selected ?? [0, length];
    if (step.type === 'effect') {
      const def = getEffect(step.effect)!;
      const missing = whatIsMissing(doc, def);
      if (missing) throw new UserError(`${def.name} needs a ${missing}, which a batch cannot provide.`);
      const values = normalizeValues(def, step.values);
      const rendered = await renderEffect({
        def,
        values,
        state,
        start: from,
        end: to,
        signal,
        onProgress: report,
        doc,
      });
      state = rendered.state;
      if (selected) range = [from, from + rendered.length];
    } else {
      const { selection, run } = batchCommands.get(step.command)!;
      if (selection && !selected) continue;
      const inserts = step.command === 'edit.insertSilence';
      const at = inserts ? (range?.[0] ?? 0) : from;
      const pause = startCheckpoints(signal, report);
      const edit = await run!(state, step.args ?? {}, at, inserts ? at : to, pause);
      state = edit.state;
      if (edit.range && (selected || inserts)) range = edit.range;
    }
    report(1);
  }
  return state;
}

function whatIsMissing(
  doc: EffectDocument | null,
  { needsNoisePrint, needsSoundModel }: { needsNoisePrint?: boolean; needsSoundModel?: boolean },
): string | null {
  if (needsNoisePrint && !doc?.noisePrint) return 'captured noise print';
  return needsSoundModel && !doc?.soundModel ? 'learned sound model' : null;
}
