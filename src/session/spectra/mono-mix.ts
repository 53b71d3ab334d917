import { mixToMono } from '../../audio/channels';

/** The average of all channels. Returns a single channel without copying it. */
export function monoMix(channels: readonly Float32Array[]): Float32Array {
  return channels.length === 1 ? channels[0] : mixToMono(channels);
}
