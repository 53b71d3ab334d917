/**
 * The channel order of Opus and Vorbis, by the number of channels, as indices for WAV order. The centre is second
 * there, and LFE last.
 */
const channelOrders: Readonly<Record<number, readonly number[]>> = {
  3: [0, 2, 1],
  5: [0, 2, 1, 3, 4],
  6: [0, 2, 1, 5, 3, 4],
  7: [0, 2, 1, 6, 5, 3, 4],
  8: [0, 2, 1, 7, 5, 6, 3, 4],
};

/** Sorts the channels of an Opus or Vorbis stream into WAV order. */
export function sortXiphChannels<Channel>(channels: readonly Channel[]): readonly Channel[] {
  return channelOrders[channels.length]?.map((place) => channels[place]) ?? channels;
}
