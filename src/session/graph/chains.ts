import { memoize } from '../../core/memoize';
import { clamp } from '../../core/numbers';
import type { RackSlots } from '../../effects/rack/rack';
import { chainCacheKey, gainFx, rackTailLatency, slotsToGraphFx } from '../../effects/rack/rack-chain';
import type { ChainEntry } from '../../engine/mix/chain';
import type { ChainHost } from '../../engine/mix/graph';
import type { Track } from '../records';
import { dbToGain } from './levels';

export interface ChainContext {
  /** Keeps the effects of a mix apart. */
  readonly prefix: string;
  readonly rate: number;
  /** 6 in a chain of six channels. */
  readonly channels?: number;
}

const chainsOf = memoize((_: object) => new Map<string, ChainEntry[]>());

/** Slots as the engine plays them, with their tables. The same slots in the same place give the same list. */
export function slotChain(slots: RackSlots, place: ChainContext): ChainEntry[] {
  return cacheChain(slots, place, () => {
    const { prefix, rate: sampleRate, channels } = place;
    return slotsToGraphFx(slots, { prefix, channels, doc: { sampleRate } });
  });
}

/** The equalizer of a track, which plays whether its effects are on or not. */
export function equalizerChain({ id, eq }: Track, place: Omit<ChainContext, 'prefix'>): ChainEntry[] {
  if (!eq.on) return [];
  const prefix = `eq:${id}`;
  return cacheChain(eq, { ...place, prefix }, () => {
    const slot = { id: 'eq', effect: 'parametricEq', values: eq.values, enabled: true };
    return slotsToGraphFx([slot], { prefix, channels: place.channels, doc: { sampleRate: place.rate } });
  });
}

/** The effects of a track with their levels and their mix, which only count while there is an effect. */
export function trackChainEntries(track: Track, place: Omit<ChainContext, 'prefix'>): ChainHost {
  const { fx: slots, fxPower, fxIn, fxOut } = track;
  const prefix = `trk:${track.id}`;
  const effects = fxPower ? slotChain(slots, { ...place, prefix }) : [];
  if (effects.length === 0) return { fx: [] };
  const wet = fxIn === 0 ? effects : [gainFx(`${prefix}:in`, fxIn), ...effects];
  const fx = fxOut === 0 ? wet : [...wet, gainFx(`${prefix}:out`, fxOut)];
  const fxMix = clamp(track.fxMix, 0, 1);
  return fxMix < 1 ? { fx, fxMix, fxWet: wet.length, fxDry: dbToGain(fxIn) } : { fx };
}

const tailsOf = memoize((_: RackSlots) => new Map<string, number>());

/** For how many frames effects sound on after a clip. */
export function effectsTail(slots: RackSlots, rate: number): number {
  const known = tailsOf(slots);
  const key = `${rate} ${chainCacheKey()}`;
  let tail = known.get(key);
  if (tail === undefined) known.set(key, (tail = rackTailLatency({ slots }, rate).tail));
  return tail;
}

function cacheChain(
  owner: object,
  { prefix, rate, channels }: ChainContext,
  make: () => ChainEntry[],
): ChainEntry[] {
  const byPlace = chainsOf(owner);
  const key = `${prefix} ${rate} ${channels} ${chainCacheKey()}`;
  let chain = byPlace.get(key);
  if (!chain) byPlace.set(key, (chain = make()));
  return chain;
}
