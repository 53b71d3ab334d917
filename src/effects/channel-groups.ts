/**
 * Groups the channels of a file for effects: stereo pairs are processed together, all others separately. In 5.1, front
 * and surround channels are pairs.
 */
export function channelGroups<Channel>(channels: readonly Channel[]): (readonly Channel[])[] {
  const pairs = channels.length === 6 ? [0, 4] : [0];
  return channels.flatMap((channel, index) => {
    if (pairs.includes(index - 1)) return [];
    return [pairs.includes(index) ? channels.slice(index, index + 2) : [channel]];
  });
}
