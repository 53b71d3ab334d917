import type { MixClip, MixTrack } from './graph';
import type { SourceChannel } from './sources';

/** A clip as it came from its file: the first `length` frames of a source, at the start of the timeline. */
export function makeClip(fields: Partial<MixClip> = {}): MixClip {
  const defaults = { id: 'a', source: 'a', channels: 1, start: 0, offset: 0, gain: 1, fadeIn: 0, fadeOut: 0 };
  return { ...defaults, length: 100_000, ...fields };
}

export function makeTrack(fields: Partial<MixTrack> = {}): MixTrack {
  return { id: 'a', gain: 1, pan: 0, clips: [], ...fields };
}

/** Source audio of any length that takes no memory. */
export function makeChannel(length: number, sampleAt: (frame: number) => number): SourceChannel {
  return {
    length,
    read(frame, samples) {
      for (let i = 0; i < samples.length; i++) samples[i] = sampleAt(frame + i);
    },
  };
}
