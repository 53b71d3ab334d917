import { surroundChannelNames } from '../../engine/mix/surround';

/** The part of the view that shows one channel, in layout pixels from the top. */
export interface Lane {
  readonly top: number;
  readonly bottom: number;
}

const laneGap = 1;

/** Lanes of equal height, one below the other, or all in one place when they are `layered`. */
export function layOutLanes(count: number, height: number, layered: boolean): Lane[] {
  if (layered) return Array.from({ length: count }, () => ({ top: 0, bottom: height }));
  const laneHeight = (height - laneGap * (count - 1)) / count;
  return Array.from({ length: count }, (_, i) => {
    const top = i * (laneHeight + laneGap);
    return { top, bottom: top + laneHeight };
  });
}

/** What a channel is called where there is room for a letter or two. */
export function channelLabel(channel: number, count: number): string {
  return count === 1 ? 'M' : (surroundChannelNames[channel] ?? String(channel + 1));
}

/**
 * The channels that a selection takes when it starts at this height: only the first one near the top of the
 * first lane, only the last one near the bottom of the last lane. Undefined leaves them as they are.
 */
export function channelsAt(y: number, lanes: readonly Lane[], waveHeight: number): boolean[] | undefined {
  if (lanes.length < 2) return undefined;
  const first = lanes[0];
  const last = lanes[lanes.length - 1];
  const quarter = (first.bottom - first.top) / 4;
  if (y < first.top + quarter) return lanes.map((_, i) => i === 0);
  if (y >= last.bottom - quarter && y < waveHeight) return lanes.map((_, i) => i === lanes.length - 1);
  return lanes.map(() => true);
}
