import { memoize } from '../../core/memoize';
import type { ChainEntry } from '../../engine/mix/chain';
import type { MixClip } from '../../engine/mix/graph';

/** For how long a chain hears the source before its first clip. Most compressors have settled by then. */
const preRollSeconds = 0.5;

/**
 * Has clips that go on where others end, as the two halves of a split one do, play through one chain: each with its own
 * would begin from silence in the middle of the sound. A chain that begins within its source hears what comes before.
 */
export function shareChains(clips: MixClip[], rate: number): MixClip[] {
  if (!clips.some(({ fx }) => fx)) return clips;
  /** The chains by the place where their last clips end, on the timeline and in the source. */
  const ends = new Map<string, string>();
  const names = new Set<string>();
  const shared = new Map<MixClip, MixClip>();
  for (const clip of clips.toSorted((a, b) => a.start - b.start)) {
    const { id, fx, source, start, offset, length } = clip;
    if (!fx) continue;
    const place = (frame: number, from: number) => [frame, from, source, chainFingerprint(fx)].join(' ');
    const known = ends.get(place(start, offset));
    const chain = known ?? (names.has(id) ? `${id} ${start}` : id);
    names.add(chain);
    ends.set(place(start + length, offset + length), chain);
    // Where a source begins anew, as in a loop, nothing comes before it that another chain could hear.
    ends.set(place(start + length, 0), chain);
    const preRoll = known === undefined ? Math.min(offset, preRollOf(fx, rate)) : 0;
    shared.set(clip, preRoll > 0 ? { ...clip, chain, preRoll } : { ...clip, chain });
  }
  return clips.map((clip) => shared.get(clip) ?? clip);
}

function preRollOf(chain: readonly ChainEntry[], rate: number): number {
  return Math.max(Math.round(preRollSeconds * rate), ...chain.map(({ preRoll = 0 }) => preRoll));
}

/** The same for chains that sound the same, whatever their effects are called. */
export const chainFingerprint = memoize((chain: readonly ChainEntry[]) =>
  JSON.stringify(
    chain.map(({ key, data = [], ...entry }) => [entry, data.map(({ slot, id }) => [slot, id])]),
  ),
);
