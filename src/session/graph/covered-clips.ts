import { keepsOverlaps } from '../edits/kept-overlaps';
import { clipEnd } from '../queries';
import type { Clip } from '../records';

/**
 * The clips that lie wholly under a single higher one. Thousands of takes can lie at one place, so they are not compared
 * with each other: from the top one down, each looks up how far the higher ones reach that begin no later. Pieces that
 * keep overlaps from before a cut are left aside, since they can crossfade there.
 */
export function coveredClips(clips: readonly Clip[], order: ReadonlyMap<string, number>): Set<Clip> {
  const whole = clips.filter(({ fadeIn, fadeOut }) => !keepsOverlaps(fadeIn) && !keepsOverlaps(fadeOut));
  const starts = [...new Set(whole.map(({ start }) => start))].sort((a, b) => a - b);
  const places = new Map(starts.map((start, index) => [start, index + 1]));
  /** The furthest ends, as a binary indexed tree over the starts. */
  const ends = new Float64Array(starts.length + 1);
  const covered = new Set<Clip>();
  for (const clip of whole.toSorted((a, b) => order.get(b.id)! - order.get(a.id)!)) {
    const end = clipEnd(clip);
    const place = places.get(clip.start)!;
    for (let at = place; at > 0; at -= at & -at) if (ends[at] >= end) covered.add(clip);
    for (let at = place; at < ends.length; at += at & -at) ends[at] = Math.max(ends[at], end);
  }
  return covered;
}
