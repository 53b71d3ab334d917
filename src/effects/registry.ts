import { catalogue } from './catalogue';
import type { EffectDefinition } from './definition';
import type { EffectValues } from './params';

/** The effects by id. Threads that import this file have the same ones. */
export const effectRegistry = new Map<string, EffectDefinition>();

for (const definition of catalogue) registerEffect(definition);

/** An effect of the same id gives way and leaves its place in the order. */
export function registerEffect(definition: EffectDefinition): EffectDefinition {
  effectRegistry.set(definition.id, definition);
  return definition;
}

export function getEffect(id: string): EffectDefinition | null {
  return effectRegistry.get(id) ?? null;
}

/** Whether the effect can be heard live: previewed, put in a rack or on a track. */
export function isRealtime({ kind }: EffectDefinition): boolean {
  return kind !== null;
}

/** Frames by which the effect delays its output. */
export function effectLatency(definition: EffectDefinition, values: EffectValues, rate: number): number {
  return wholeFrames(definition.latency?.(values, rate));
}

/** Frames that the effect goes on sounding after its input ends: at most a minute. */
export function effectTail(definition: EffectDefinition, values: EffectValues, rate: number): number {
  return Math.min(60 * rate, wholeFrames(definition.tail?.(values, rate)));
}

function wholeFrames(frames: unknown): number {
  return Math.max(0, Math.round(Number(frames) || 0));
}
