import type { SampleChannel } from '../../audio/samples';
import type { EffectDefinition, EffectDocument, EffectTasks } from '../definition';
import type { EffectValues } from '../params';
import { effectDefaults, normalizeValues } from '../values';
import { type RangeOptions, type RangeResult, runOnRange } from './run-on-range';

export interface ProcessOptions<Values = EffectValues> extends RangeOptions {
  /** Missing values get their defaults. */
  readonly values?: Partial<NoInfer<Values>>;
  readonly doc?: EffectDocument | null;
}

/**
 * Runs an offline effect on any audio. Values are not rounded to the parameters' steps, or stretched clips would drift
 * from the beat.
 */
export async function runProcess<Values extends EffectValues>(
  def: EffectDefinition<Values>,
  channels: readonly SampleChannel[],
  rate: number,
  { values, doc = null, ...options }: ProcessOptions<Values> = {},
): Promise<RangeResult> {
  const extra = def.context?.(doc);
  const work = { type: 'effect', id: def.id, values: { ...effectDefaults(def), ...values }, extra } as const;
  return runOnRange(work, channels, rate, options);
}

/** Runs one of an effect's tasks, such as learning a sound, and returns its result. */
export async function runEffectTask(
  def: EffectDefinition,
  task: keyof EffectTasks,
  channels: readonly SampleChannel[],
  rate: number,
  { values, ...options }: Omit<ProcessOptions, 'doc'> = {},
): Promise<unknown> {
  if (!def.tasks?.[task]) throw new Error(`No task ${task} for ${def.id}`);
  const work = {
    type: 'effect',
    id: def.id,
    task,
    values: normalizeValues(def, values),
    extra: null,
  } as const;
  return (await runOnRange(work, channels, rate, options)).taskResult;
}
