/**
 * The channels of a file as effects hear them. The first two are the sides of one signal, and so are the surrounds of
 * 5.1. Every other channel, such as a centre, stands by itself.
 */
export function channelGroups<Channel>(channels: readonly Channel[]): (readonly Channel[])[] {
  const pairs = channels.length === 6 ? [0, 4] : [0];
  return channels.flatMap((channel, index) => {
    if (pairs.includes(index - 1)) return [];
    return [pairs.includes(index) ? channels.slice(index, index + 2) : [channel]];
  });
}
