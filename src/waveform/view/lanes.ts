import { surroundChannelNames } from '../../engine/mix/surround';

/** The vertical range in which a channel is drawn, in layout pixels from the top. */
export interface Lane {
  readonly top: number;
  readonly bottom: number;
}

const laneGap = 1;

/** Divides a range into lanes of equal height. `layered`: all lanes span the whole range. */
export function layOutLanes(count: number, band: Lane, layered = false): Lane[] {
  if (layered) return Array.from({ length: count }, () => band);
  const laneHeight = (band.bottom - band.top - laneGap * (count - 1)) / count;
  return Array.from({ length: count }, (_, i) => {
    const top = band.top + i * (laneHeight + laneGap);
    return { top, bottom: top + laneHeight };
  });
}

/** The index of the lane at a vertical position, or -1. The gap between two lanes belongs to the upper one. */
export function laneAt(lanes: readonly Lane[], y: number): number {
  return lanes.findIndex(({ top, bottom }) => y >= top - laneGap && y <= bottom + laneGap);
}

/** The short name of a channel, one to three letters. */
export function channelLabel(channel: number, count: number): string {
  return count === 1 ? 'M' : (surroundChannelNames[channel] ?? String(channel + 1));
}

/**
 * The channels that a drag selects if it starts at a vertical position: only the first one near the top of the first
 * lane, only the last one near the bottom of the last lane. Undefined: unchanged.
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
