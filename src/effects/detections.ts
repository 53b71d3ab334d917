import type { FrameRange } from '../core/frame-range';
import { lowerBound } from '../core/lower-bound';

/** A problem detected in one channel, such as a click or clipping. */
export interface Detection {
  readonly channel: number;
  readonly start: number;
  readonly end: number;
  /**
   * For clicks, the multiple of the detection threshold (DeClicker) or the strength (Click/Pop Eliminator). Otherwise a
   * level in dB.
   */
  readonly level: number;
  /** Only of the Click/Pop Eliminator: the level of the surrounding audio, in dB. */
  readonly db?: number;
  /** Only of the Click/Pop Eliminator: the length of the click without its margins, in samples. */
  readonly core?: number;
}

/** A detected problem that can affect several channels. */
export interface DetectedRange extends Omit<Detection, 'channel'> {
  /** Ascending indices. */
  readonly channels: readonly number[];
}

type MergedRange = { -readonly [Key in keyof DetectedRange]: DetectedRange[Key] };

/** Merges detections that overlap or touch, in any channels. Each result has the highest value of each measure. */
export function mergeDetections(detections: readonly Detection[]): DetectedRange[] {
  const ranges: MergedRange[] = [];
  for (const { channel, ...detection } of detections.toSorted(
    (a, b) => a.start - b.start || a.channel - b.channel,
  )) {
    const last = ranges.at(-1);
    if (!last || detection.start > last.end) {
      ranges.push({ channels: [channel], ...detection });
      continue;
    }
    last.end = Math.max(last.end, detection.end);
    last.level = Math.max(last.level, detection.level);
    if (detection.db !== undefined) last.db = Math.max(last.db!, detection.db);
    if (detection.core !== undefined) last.core = Math.max(last.core!, detection.core);
    if (!last.channels.includes(channel)) last.channels = [...last.channels, channel].sort((a, b) => a - b);
  }
  return ranges;
}

/** Merges the clicks of a range. Ignores those at its ends, where cut-off sound looks like a click. */
export function mergeClicks(detections: readonly Detection[], start: number, end: number): DetectedRange[] {
  return mergeDetections(detections.filter((detection) => detection.start > start && detection.end < end));
}

/**
 * Returns a function that finds, by binary search, a range that overlaps or touches another. The given ranges must be
 * ascending and disjoint.
 */
export function findOverlapping<Range extends FrameRange>(
  ranges: readonly Range[],
): (range: FrameRange) => Range | undefined {
  const ends = ranges.map(({ end }) => end);
  return ({ start, end }) => {
    const next = ranges[lowerBound(ends, start)];
    return next && next.start <= end ? next : undefined;
  };
}
