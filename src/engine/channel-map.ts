/** Device channels, counted from 0, for left and right. -1 is off. */
export type ChannelMap = readonly [left: number, right: number];

/** More than the channels of any device that browsers fully support. */
export const maxChannels = 32;

/** Parses a channel map from the settings. Invalid channels get their default. */
export function parseChannelMap(value: unknown): ChannelMap {
  const read = (side: 0 | 1): number => {
    const channel = Math.round(Number(Array.isArray(value) ? (value[side] ?? Number.NaN) : Number.NaN));
    return channel >= -1 && channel < maxChannels ? channel : side;
  };
  return [read(0), read(1)];
}

export function isIdentityMap([left, right]: ChannelMap): boolean {
  return left === 0 && right === 1;
}
