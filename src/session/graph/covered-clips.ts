import { clipEnd } from '../queries';
import type { Clip } from '../records';

/**
 * The clips that lie wholly under a single higher one. Thousands of takes can lie at one place, so they are not compared
 * with each other: from the top one down, each looks up how far the higher ones reach that begin no later. Pieces count
 * as covered by those of clips that were cut in the same places.
 */
export function coveredClips(clips: readonly Clip[], order: ReadonlyMap<string, number>): Set<Clip> {
  const alike = new Map<string, Clip[]>();
  for (const clip of clips) {
    const key = `${clip.fadeIn.beyond} ${clip.fadeOut.beyond}`;
    const list = alike.get(key);
    if (list) list.push(clip);
    else alike.set(key, [clip]);
  }
  const covered = new Set<Clip>();
  for (const list of alike.values()) findCovered(list, order, covered);
  return covered;
}

function findCovered(clips: readonly Clip[], order: ReadonlyMap<string, number>, covered: Set<Clip>): void {
  const starts = [...new Set(clips.map(({ start }) => start))].sort((a, b) => a - b);
  const places = new Map(starts.map((start, index) => [start, index + 1]));
  /** The furthest ends, as a binary indexed tree over the starts. */
  const ends = new Float64Array(starts.length + 1);
  for (const clip of clips.toSorted((a, b) => order.get(b.id)! - order.get(a.id)!)) {
    const end = clipEnd(clip);
    const place = places.get(clip.start)!;
    for (let at = place; at > 0; at -= at & -at) if (ends[at] >= end) covered.add(clip);
    for (let at = place; at < ends.length; at += at & -at) ends[at] = Math.max(ends[at], end);
  }
}
