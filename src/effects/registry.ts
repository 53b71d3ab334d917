import { catalogue } from './catalogue';
import type { EffectDefinition } from './definition';
import type { EffectValues } from './params';

/** All effects by id. Threads have their own copy. */
export const effectRegistry = new Map<string, EffectDefinition>();

for (const definition of catalogue) registerEffect(definition);

/** Adds an effect. One with the same id is replaced, and its position in the order stays. */
export function registerEffect(definition: EffectDefinition): EffectDefinition {
  effectRegistry.set(definition.id, definition);
  return definition;
}

export function getEffect(id: string): EffectDefinition | null {
  return effectRegistry.get(id) ?? null;
}

/** Whether the effect can run in real time: for previews, and in racks and tracks. */
export function isRealtime({ kind }: EffectDefinition): boolean {
  return kind !== null;
}

/** The latency of an effect in frames. */
export function effectLatency(definition: EffectDefinition, values: EffectValues, rate: number): number {
  return wholeFrames(definition.latency?.(values, rate));
}

/** The tail of an effect in frames, at most a minute. */
export function effectTail(definition: EffectDefinition, values: EffectValues, rate: number): number {
  return Math.min(60 * rate, wholeFrames(definition.tail?.(values, rate)));
}

function wholeFrames(frames: unknown): number {
  return Math.max(0, Math.round(Number(frames) || 0));
}
