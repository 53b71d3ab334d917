import type { FrameSpan } from '../../core/frame-spans';
import { lowerBound } from '../../core/lower-bound';
import { clipEnd } from '../../session/queries';
import type { Clip } from '../../session/records';

/** Returns the parts of each clip that no higher clip of the track covers, by clip id. */
export function uncoveredParts(
  clips: readonly Clip[],
  order: ReadonlyMap<string, number>,
): Map<string, readonly FrameSpan[]> {
  /** The union of all higher clips, as sorted spans that don't overlap: their starts and their ends. */
  const starts: number[] = [];
  const ends: number[] = [];
  const uncovered = new Map<string, readonly FrameSpan[]>();
  for (const clip of clips.toSorted((a, b) => order.get(b.id)! - order.get(a.id)!)) {
    const [start, end] = [clip.start, clipEnd(clip)];
    const first = lowerBound(ends, start);
    const last = lowerBound(starts, end + 1);
    const parts: FrameSpan[] = [];
    let from = start;
    for (let i = first; i < last; i++) {
      if (starts[i] > from) parts.push([from, starts[i]]);
      from = Math.max(from, ends[i]);
    }
    if (from < end) parts.push([from, end]);
    uncovered.set(clip.id, parts);
    const [lowest, highest] = last > first ? [starts[first], ends[last - 1]] : [start, end];
    starts.splice(first, last - first, Math.min(start, lowest));
    ends.splice(first, last - first, Math.max(end, highest));
  }
  return uncovered;
}
