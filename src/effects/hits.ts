import { countBelow } from '../core/count-below';
import type { FrameRange } from '../core/frame-range';

/** Something found in one channel. */
export interface Hit {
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
export interface FoundPlace extends Omit<Hit, 'channel'> {
  /** Indices, ascending. */
  readonly channels: readonly number[];
}

type Gathered = { -readonly [Key in keyof FoundPlace]: FoundPlace[Key] };

/** Hits that overlap or touch are one place, whatever their channels. It takes the highest of each measure. */
export function mergeHits(hits: readonly Hit[]): FoundPlace[] {
  const places: Gathered[] = [];
  for (const { channel, ...hit } of hits.toSorted((a, b) => a.start - b.start || a.channel - b.channel)) {
    const last = places.at(-1);
    if (!last || hit.start > last.end) {
      places.push({ channels: [channel], ...hit });
      continue;
    }
    last.end = Math.max(last.end, hit.end);
    last.level = Math.max(last.level, hit.level);
    if (hit.db !== undefined) last.db = Math.max(last.db!, hit.db);
    if (hit.core !== undefined) last.core = Math.max(last.core!, hit.core);
    if (!last.channels.includes(channel)) last.channels = [...last.channels, channel].sort((a, b) => a - b);
  }
  return places;
}

/** The clicks of a range. At its ends, nothing tells a click from sound that is cut off. */
export function mergeClicks(hits: readonly Hit[], start: number, end: number): FoundPlace[] {
  return mergeHits(hits.filter((hit) => hit.start > start && hit.end < end));
}

/** Finds the place that another touches or overlaps. They are in order and apart from each other. */
export function findTouched<Place extends FrameRange>(
  places: readonly Place[],
): (range: FrameRange) => Place | undefined {
  const ends = places.map(({ end }) => end);
  return ({ start, end }) => {
    const next = places[countBelow(ends, start)];
    return next && next.start <= end ? next : undefined;
  };
}
