import type { ChainEntry } from '../../engine/mix/chain';
import { amplify } from '../catalogue/amplify';
import { makeChainEntry } from '../chain-entry';
import type { EffectDocument } from '../definition';
import { impulsesVersion } from '../impulses/loaded-impulses';
import { effectLatency, effectTail } from '../registry';
import { normalizeValues } from '../values';
import { activeRackSlots, type EffectsRack, isSlotOn, playableSlots, type RackSlots } from './rack';

/** The options of all racks, which follow the settings. */
export const rackOptions = {
  /** Whether bypassed effects keep processing, so that their state is current when they are switched on. */
  processBypassed: false,
};

/** A cache key for everything that chains depend on besides their slots. */
export function chainCacheKey(): string {
  return `${rackOptions.processBypassed} ${impulsesVersion()}`;
}

export interface RackChainOptions {
  /** A prefix for the keys of the chain, so that no two racks of a mix share an effect instance. */
  readonly prefix?: string;
  readonly doc?: EffectDocument | null;
  /** 6 in a 5.1 chain. */
  readonly channels?: number;
}

/** A gain as an effect in a chain. */
export function gainFx(key: string, decibels: number): ChainEntry {
  return makeChainEntry(amplify, { left: decibels, right: decibels, linked: true }, { key });
}

/** Converts the slots of a rack, a track or a clip to a chain of the engine. */
export function slotsToGraphFx(
  slots: RackSlots,
  { prefix = 'rack', ...options }: RackChainOptions = {},
): ChainEntry[] {
  return playableSlots(slots).flatMap(({ slot, definition }) => {
    const enabled = isSlotOn(slot);
    if (!enabled && !rackOptions.processBypassed) return [];
    const key = `${prefix}:${slot.id}`;
    const values = normalizeValues(definition, slot.values);
    const entry = makeChainEntry(definition, values, { ...options, key, enabled });
    if (!enabled) return [{ ...entry, shadow: true }];
    const rate = options.doc?.sampleRate ?? 48000;
    const tail = effectTail(definition, values, rate);
    if (tail > 0) entry.tail = tail;
    return [entry];
  });
}

/** The chain of a rack, including its input gain. The caller applies output gain and mix. */
export function rackChain(
  { input, slots }: Pick<EffectsRack, 'input' | 'slots'>,
  options: RackChainOptions = {},
): ChainEntry[] {
  const { prefix = 'rack' } = options;
  const effects = slotsToGraphFx(slots, options);
  return input === 0 ? effects : [gainFx(`${prefix}:in`, input), ...effects];
}

/** The total tail, at most a minute, and the total latency of a rack, in frames. */
export function rackTailLatency(
  rack: Pick<EffectsRack, 'slots'>,
  rate: number,
): { tail: number; latency: number } {
  let tail = 0;
  let latency = 0;
  for (const { slot, definition } of activeRackSlots(rack)) {
    const values = normalizeValues(definition, slot.values);
    tail += effectTail(definition, values, rate);
    latency += effectLatency(definition, values, rate);
  }
  return { tail: Math.min(60 * rate, tail), latency };
}
