import { type ChannelMask, fitChannelFlags, isFullMask } from '../../audio/edits';
import { type AudioState, stateLength } from '../../audio/state';
import { UserError } from '../../core/command';
import { type Checkpoint, createCheckpoint } from '../../core/yielder';
import { renderEffect } from '../../effects/apply/render-effect';
import type { EffectDocument } from '../../effects/definition';
import { impulseFileOf } from '../../effects/impulses/reverb-impulse';
import { restoreImpulses } from '../../effects/impulses/saved-impulses';
import { getEffect } from '../../effects/registry';
import { normalizeValues } from '../../effects/values';
import { type BatchEdit, batchCommands } from './batch-commands';
import { type FavoriteStep, resolveStepSelection } from './favorite';

export interface BatchOptions {
  readonly signal?: AbortSignal;
  onProgress?(fraction: number): void;
  /** The document with the noise print and the sound model for restoration effects. */
  readonly doc?: EffectDocument | null;
}

type StepRange = NonNullable<BatchEdit['range']>;

/** Returns the reason why these steps can't run on a file that is not open, or an empty string. */
export function batchStepsProblem(steps: readonly FavoriteStep[]): string {
  for (const step of steps) {
    if (step.type === 'effect' && !getEffect(step.effect)) return 'An effect it uses is not available.';
    if (step.type === 'command' && !batchCommands.get(step.command)?.run) {
      return 'It uses an editor command that Batch Process cannot run.';
    }
  }
  return '';
}

/** Runs steps on a state without a document. Each step passes its selection to the next one. */
export async function runBatchSteps(
  steps: readonly FavoriteStep[],
  start: AudioState,
  { signal = new AbortController().signal, onProgress, doc = null }: BatchOptions = {},
): Promise<AudioState> {
  const problem = batchStepsProblem(steps);
  if (problem) throw new UserError(problem);
  let state = start;
  let range: StepRange | null = null;
  for (const [index, step] of steps.entries()) {
    const report = (fraction: number) => onProgress?.((index + fraction) / steps.length);
    range = resolveStepSelection(step.select, stateLength(state), state.sampleRate) ?? range;
    const edit: BatchEdit =
      step.type === 'effect'
        ? await runEffectStep(step, state, range, { signal, onProgress: report, doc })
        : await runCommandStep(step, state, range, createCheckpoint(signal, report));
    state = edit.state;
    range = edit.range ?? range;
    report(1);
  }
  return state;
}

async function runEffectStep(
  step: Extract<FavoriteStep, { type: 'effect' }>,
  state: AudioState,
  range: StepRange | null,
  options: Required<BatchOptions>,
): Promise<BatchEdit> {
  const def = getEffect(step.effect)!;
  const missing = missingReference(options.doc, def);
  if (missing) throw new UserError(`${def.name} needs a ${missing}, which a batch cannot provide.`);
  const values = normalizeValues(def, step.values);
  const impulse = impulseFileOf(values);
  if (impulse && (await restoreImpulses([impulse])).length > 0) {
    throw new UserError(`${def.name} needs the impulse response "${impulse}", which is not on this device.`);
  }
  const selected = isFilled(range);
  const [start, end] = selected ? range : [0, stateLength(state)];
  const mask = maskOf(step, state);
  const route = state.channels.length === 2 ? step.route : null;
  const rendered = await renderEffect({ def, values, state, start, end, mask, route, ...options });
  return { state: rendered.state, range: selected ? [start, start + rendered.length] : undefined };
}

async function runCommandStep(
  step: Extract<FavoriteStep, { type: 'command' }>,
  state: AudioState,
  range: StepRange | null,
  checkpoint: Checkpoint,
): Promise<BatchEdit> {
  const { needsSelection, inserts, run } = batchCommands.get(step.command)!;
  const work = { state, args: step.args ?? {}, mask: maskOf(step, state), checkpoint };
  if (inserts) {
    const [at] = range ?? [0];
    return run!({ ...work, start: at, end: at });
  }
  if (isFilled(range)) return run!({ ...work, start: range[0], end: range[1] });
  if (needsSelection) return { state };
  const edit = await run!({ ...work, start: 0, end: stateLength(state) });
  return { state: edit.state };
}

function maskOf({ channels }: FavoriteStep, state: AudioState): ChannelMask {
  const flags = channels && fitChannelFlags(channels, state.channels.length);
  return flags && !isFullMask(flags) ? flags : null;
}

function isFilled(range: StepRange | null): range is StepRange {
  return range !== null && range[1] > range[0];
}

function missingReference(
  doc: EffectDocument | null,
  { needsNoisePrint, needsSoundModel }: { needsNoisePrint?: boolean; needsSoundModel?: boolean },
): string | null {
  if (needsNoisePrint && !doc?.noisePrint) return 'captured noise print';
  return needsSoundModel && !doc?.soundModel ? 'learned sound model' : null;
}
