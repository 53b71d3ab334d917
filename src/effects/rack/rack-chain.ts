import type { ChainEntry } from '../../engine/mix/chain';
import { amplify } from '../catalogue/amplify';
import { makeChainEntry } from '../chain-entry';
import type { EffectDocument } from '../definition';
import { impulsesVersion } from '../impulses/loaded-impulses';
import { effectLatency, effectTail } from '../registry';
import { normalizeValues } from '../values';
import { activeRackSlots, type EffectsRack, isSlotOn, playableSlots, type RackSlots } from './rack';

/** What all racks have in common; the settings keep this record in step. */
export const rackOptions = {
  /** On: effects that are switched off run on unheard, so that they are in step when they are switched on. */
  processBypassed: false,
};

/** What chains depend on beside their slots. Whoever keeps one makes it anew when this has changed. */
export function chainCacheKey(): string {
  return `${rackOptions.processBypassed} ${impulsesVersion()}`;
}

export interface RackChainOptions {
  /** Comes before the ids of the slots in the keys of the chain, so that no two racks of a mix share an effect. */
  readonly prefix?: string;
  readonly doc?: EffectDocument | null;
  /** 6 in a chain of six channels. */
  readonly channels?: number;
}

/** A change of level as an effect in a chain. */
export function gainFx(key: string, decibels: number): ChainEntry {
  return makeChainEntry(amplify, { left: decibels, right: decibels, linked: true }, { key });
}

/** The effects of a rack, a track or a clip as the engine plays them. */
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

/** A rack's effects behind its input gain. Its output gain and its mix are up to whoever plays the chain. */
export function rackChain(
  { input, slots }: Pick<EffectsRack, 'input' | 'slots'>,
  options: RackChainOptions = {},
): ChainEntry[] {
  const { prefix = 'rack' } = options;
  const effects = slotsToGraphFx(slots, options);
  return input === 0 ? effects : [gainFx(`${prefix}:in`, input), ...effects];
}

/** For how many frames a rack sounds on after its input, at most a minute, and by how many it lags behind. */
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
