import type { FrameRange } from '../core/frame-range';
import { lowerBound } from '../core/lower-bound';

/** Something found in one channel. */
export interface Detection {
  readonly channel: number;
  readonly start: number;
  readonly end: number;
  /**
   * Of a click, how far it stands out: as a multiple of what the DeClicker asks for, or as a strength on the scale of the
   * Click/Pop Eliminator. Of anything else the level in dB.
   */
  readonly level: number;
  /** The level around a click that the Click/Pop Eliminator has found, in dB. */
  readonly db?: number;
  /** Samples of such a click itself. */
  readonly core?: number;
}

/** The same in one channel or several. */
export interface DetectedRange extends Omit<Detection, 'channel'> {
  /** Indices, ascending. */
  readonly channels: readonly number[];
}

type MergedRange = { -readonly [Key in keyof DetectedRange]: DetectedRange[Key] };

/** Hits that overlap or touch are one place, whatever their channels. It takes the highest of each measure. */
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

/** The clicks of a range. At its ends, nothing tells a click from sound that is cut off. */
export function mergeClicks(detections: readonly Detection[], start: number, end: number): DetectedRange[] {
  return mergeDetections(detections.filter((detection) => detection.start > start && detection.end < end));
}

/** Finds the place that another touches or overlaps. They are in order and apart from each other. */
export function findOverlapping<Range extends FrameRange>(
  ranges: readonly Range[],
): (range: FrameRange) => Range | undefined {
  const ends = ranges.map(({ end }) => end);
  return ({ start, end }) => {
    const next = ranges[lowerBound(ends, start)];
    return next && next.start <= end ? next : undefined;
  };
}
