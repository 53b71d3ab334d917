import { surroundChannelNames } from '../../engine/mix/surround';

/** The part of the view that shows one channel, in layout pixels from the top. */
export interface Lane {
  readonly top: number;
  readonly bottom: number;
}

const laneGap = 1;

/** Lanes of equal height within a band, one below the other, or all in one place when they are `layered`. */
export function layOutLanes(count: number, band: Lane, layered = false): Lane[] {
  if (layered) return Array.from({ length: count }, () => band);
  const laneHeight = (band.bottom - band.top - laneGap * (count - 1)) / count;
  return Array.from({ length: count }, (_, i) => {
    const top = band.top + i * (laneHeight + laneGap);
    return { top, bottom: top + laneHeight };
  });
}

/** The number of the lane at this height; -1 where there is none. The gaps belong to the lanes beside them. */
export function laneAt(lanes: readonly Lane[], y: number): number {
  return lanes.findIndex(({ top, bottom }) => y >= top - laneGap && y <= bottom + laneGap);
}

/** What a channel is called where there is room for a letter or two. */
export function channelLabel(channel: number, count: number): string {
  return count === 1 ? 'M' : (surroundChannelNames[channel] ?? String(channel + 1));
}

/**
 * The channels that a selection takes when it starts at this height: only the first one near the top of the
 * first lane, only the last one near the bottom of the last lane. Undefined leaves them as they are.
 */
export function channelsToSelect(
  y: number,
  lanes: readonly Lane[],
  waveHeight: number,
): boolean[] | undefined {
  if (lanes.length < 2) return undefined;
  const first = lanes[0];
  const last = lanes[lanes.length - 1];
  const quarter = (first.bottom - first.top) / 4;
  if (y < first.top + quarter) return lanes.map((_, i) => i === 0);
  if (y >= last.bottom - quarter && y < waveHeight) return lanes.map((_, i) => i === lanes.length - 1);
  return lanes.map(() => true);
}
