import { mixToMono } from '../../audio/channels';

/** A single channel itself, else the mean of all. */
export function monoMix(channels: readonly Float32Array[]): Float32Array {
  return channels.length === 1 ? channels[0] : mixToMono(channels);
}
