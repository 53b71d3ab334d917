import { SampleChannel } from './samples';
import type { AudioState } from './state';

/** A state that holds these samples, one list a channel. */
export function createState(...channels: readonly ArrayLike<number>[]): AudioState {
  return {
    sampleRate: 48000,
    channels: channels.map((samples) => SampleChannel.fromSamples(Float32Array.from(samples))),
    markers: [],
    meta: {},
  };
}

export function samplesOf({ channels }: Pick<AudioState, 'channels'>): number[][] {
  return channels.map((channel) => [...channel.toArray()]);
}
