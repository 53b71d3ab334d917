/**
 * Where the channels of a recorder's file are among those of Opus and Vorbis, which have the middle one second and the
 * lowest last.
 */
const channelOrders: Readonly<Record<number, readonly number[]>> = {
  3: [0, 2, 1],
  5: [0, 2, 1, 3, 4],
  6: [0, 2, 1, 5, 3, 4],
  7: [0, 2, 1, 6, 5, 3, 4],
  8: [0, 2, 1, 7, 5, 6, 3, 4],
};

/** What a stream of these formats has for each channel, in the order in which a recorder's file has them. */
export function sortXiphChannels<Channel>(channels: readonly Channel[]): readonly Channel[] {
  return channelOrders[channels.length]?.map((place) => channels[place]) ?? channels;
}
