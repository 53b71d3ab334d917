import { memoize } from '../../core/memoize';
import { clamp } from '../../core/numbers';
import type { RackSlots } from '../../effects/rack/rack';
import { chainCacheKey, gainFx, rackTailLatency, slotsToGraphFx } from '../../effects/rack/rack-chain';
import type { ChainEntry } from '../../engine/mix/chain';
import type { ChainHost } from '../../engine/mix/graph';
import type { Track } from '../records';
import { dbToGain } from './levels';

export interface ChainContext {
  /** Makes the keys of effects unique in a mix. */
  readonly prefix: string;
  readonly rate: number;
  /** 6: a surround chain. */
  readonly channels?: number;
}

const chainsOf = memoize((_: object) => new Map<string, ChainEntry[]>());

/** Converts the slots of a rack to a chain for the engine, with its tables. Cached for each context. */
export function slotChain(slots: RackSlots, context: ChainContext): ChainEntry[] {
  return cacheChain(slots, context, () => {
    const { prefix, rate: sampleRate, channels } = context;
    return slotsToGraphFx(slots, { prefix, channels, doc: { sampleRate } });
  });
}

/** The equalizer of a track. Switching off the effects does not affect it. */
export function equalizerChain({ id, eq }: Track, context: Omit<ChainContext, 'prefix'>): ChainEntry[] {
  if (!eq.on) return [];
  const prefix = `eq:${id}`;
  return cacheChain(eq, { ...context, prefix }, () => {
    const slot = { id: 'eq', effect: 'parametricEq', values: eq.values, enabled: true };
    return slotsToGraphFx([slot], { prefix, channels: context.channels, doc: { sampleRate: context.rate } });
  });
}

/**
 * The effects of a track with their input and output gains and the dry/wet mix. Without effects, these have no
 * influence.
 */
export function trackChainEntries(track: Track, context: Omit<ChainContext, 'prefix'>): ChainHost {
  const { fx: slots, fxPower, fxIn, fxOut } = track;
  const prefix = `trk:${track.id}`;
  const effects = fxPower ? slotChain(slots, { ...context, prefix }) : [];
  if (effects.length === 0) return { fx: [] };
  const wet = fxIn === 0 ? effects : [gainFx(`${prefix}:in`, fxIn), ...effects];
  const fx = fxOut === 0 ? wet : [...wet, gainFx(`${prefix}:out`, fxOut)];
  const fxMix = clamp(track.fxMix, 0, 1);
  return fxMix < 1 ? { fx, fxMix, fxWet: wet.length, fxDry: dbToGain(fxIn) } : { fx };
}

const tailsOf = memoize((_: RackSlots) => new Map<string, number>());

/** The tail of effects after a clip, in frames. */
export function effectsTail(slots: RackSlots, rate: number): number {
  const tails = tailsOf(slots);
  const key = `${rate} ${chainCacheKey()}`;
  let tail = tails.get(key);
  if (tail === undefined) tails.set(key, (tail = rackTailLatency({ slots }, rate).tail));
  return tail;
}

function cacheChain(
  owner: object,
  { prefix, rate, channels }: ChainContext,
  make: () => ChainEntry[],
): ChainEntry[] {
  const chains = chainsOf(owner);
  const key = `${prefix} ${rate} ${channels} ${chainCacheKey()}`;
  let chain = chains.get(key);
  if (!chain) chains.set(key, (chain = make()));
  return chain;
}
