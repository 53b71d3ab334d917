import { memoize } from '../../core/memoize';
import type { ChainEntry } from '../../engine/mix/chain';
import type { MixClip } from '../../engine/mix/graph';

/**
 * The audio that a chain processes before its first clip, so that the envelope followers of most compressors have
 * settled.
 */
const preRollSeconds = 0.5;

/**
 * Assigns one effect chain to clips that continue each other, such as the halves of a split clip. Separate chains would
 * start from silence in the middle of the sound. A chain that starts within its source gets a pre-roll.
 */
export function shareChains(clips: MixClip[], rate: number): MixClip[] {
  if (!clips.some(({ fx }) => fx)) return clips;
  /** The chain of each clip by its end, on the timeline and in the source. */
  const ends = new Map<string, string>();
  const names = new Set<string>();
  const shared = new Map<MixClip, MixClip>();
  for (const clip of clips.toSorted((a, b) => a.start - b.start)) {
    const { id, fx, source, start, offset, length } = clip;
    if (!fx) continue;
    const positionKey = (frame: number, from: number) =>
      [frame, from, source, chainFingerprint(fx)].join(' ');
    const continuedChain = ends.get(positionKey(start, offset));
    const chain = continuedChain ?? (names.has(id) ? `${id} ${start}` : id);
    names.add(chain);
    ends.set(positionKey(start + length, offset + length), chain);
    // The next pass of a loop starts at the beginning of the source, which has no audio for a pre-roll.
    ends.set(positionKey(start + length, 0), chain);
    const preRoll = continuedChain === undefined ? Math.min(offset, preRollOf(fx, rate)) : 0;
    shared.set(clip, preRoll > 0 ? { ...clip, chain, preRoll } : { ...clip, chain });
  }
  return clips.map((clip) => shared.get(clip) ?? clip);
}

function preRollOf(chain: readonly ChainEntry[], rate: number): number {
  return Math.max(Math.round(preRollSeconds * rate), ...chain.map(({ preRoll = 0 }) => preRoll));
}

/** Identifies a chain by its settings and tables, without the keys of its effects. */
export const chainFingerprint = memoize((chain: readonly ChainEntry[]) =>
  JSON.stringify(
    chain.map(({ key, data = [], ...entry }) => [entry, data.map(({ slot, id }) => [slot, id])]),
  ),
);
