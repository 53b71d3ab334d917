import type { SampleChannel } from '../../audio/samples';
import type { EffectDefinition, EffectDocument, EffectTasks } from '../definition';
import type { EffectValues } from '../params';
import { effectDefaults, normalizeValues } from '../values';
import { type RangeOptions, type RangeResult, runOnRange } from './run-on-range';

export interface ProcessOptions<Values = EffectValues> extends RangeOptions {
  /** What is missing takes the defaults. */
  readonly values?: Partial<NoInfer<Values>>;
  readonly doc?: EffectDocument | null;
}

/**
 * Runs an effect that works on whole ranges over audio of any origin. It takes numbers as they are: in steps, as users
 * set them, a stretched clip would drift away from the beat.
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

/** Runs one of an effect's tasks, such as learning a sound, and gives what it answers. */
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
