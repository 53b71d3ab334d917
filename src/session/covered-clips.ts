import { countBelow } from '../core/count-below';
import type { FrameSpan } from '../core/frame-spans';
import { clipEnd } from './queries';
import type { Clip } from './records';
import { wholeEdge } from './slopes';

/**
 * The clips that lie wholly under a single higher one, with all that was cut from them. Thousands of takes can lie at one
 * place, so they are not compared with each other. Pieces are also covered by those that were cut in the same places.
 */
export function coveredClips(clips: readonly Clip[], order: ReadonlyMap<string, number>): Set<Clip> {
  const sorted = clips.toSorted((a, b) => order.get(b.id)! - order.get(a.id)!);
  const pieces = new Map<string, Clip[]>();
  for (const clip of sorted) {
    const { beyond: before = 0 } = clip.fadeIn;
    const { beyond: behind = 0 } = clip.fadeOut;
    if (before + behind === 0) continue;
    const places = `${before} ${behind}`;
    const list = pieces.get(places);
    if (list) list.push(clip);
    else pieces.set(places, [clip]);
  }
  return new Set([
    ...coveredAmong(sorted, (clip) => [wholeEdge(clip, 'in'), wholeEdge(clip, 'out')]),
    ...[...pieces.values()].flatMap((list) => coveredAmong(list, (clip) => [clip.start, clipEnd(clip)])),
  ]);
}

/** From the top clip down, each looks up how far the higher ones reach that begin no later. */
function coveredAmong(clips: readonly Clip[], spanOf: (clip: Clip) => FrameSpan): Clip[] {
  const starts = Float64Array.from(new Set(clips.map(({ start }) => start))).sort();
  /** The furthest ends, as a binary indexed tree over the starts. */
  const ends = new Float64Array(starts.length + 1);
  return clips.filter((clip) => {
    const [first, last] = spanOf(clip);
    let reach = 0;
    for (let at = countBelow(starts, first + 1); at > 0; at -= at & -at) reach = Math.max(reach, ends[at]);
    const end = clipEnd(clip);
    for (let at = countBelow(starts, clip.start) + 1; at < ends.length; at += at & -at) {
      ends[at] = Math.max(ends[at], end);
    }
    return reach >= last;
  });
}
