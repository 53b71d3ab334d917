import type { Checkpoint } from '../core/yielder';
import { fileDownmix } from '../engine/mix/mix-matrix';
import { makeChannels } from './make-channels';
import { SampleChannel } from './samples';

/** Repeats the last channel or drops surplus ones to get a number of channels. Copies no samples. */
export function fitChannels(
  { channels }: { readonly channels: readonly SampleChannel[] },
  count: number,
): SampleChannel[] {
  return Array.from({ length: count }, (_, i) => channels[i] ?? channels.at(-1) ?? SampleChannel.empty());
}

/** Returns a channel from a frame on. If that is negative, the result begins with silence. */
export function sliceFrom(channel: SampleChannel, start: number): SampleChannel {
  return start < 0 ? SampleChannel.silence(-start).concat(channel) : channel.slice(start);
}

/**
 * Whether a conversion has to downmix: dropping the surplus channels would lose sound, such as the speech in the centre
 * of 5.1.
 */
export function needsDownmix(from: number, to: number): boolean {
  return from > to && (to === 1 || (to === 2 && from >= 6));
}

/**
 * Converts the number of channels. Mono is the average of all channels, and 5.1 is downmixed to stereo; otherwise as
 * `fitChannels`.
 */
export async function convertChannelCount<Audio extends { readonly channels: readonly SampleChannel[] }>(
  audio: Audio,
  count: number,
  checkpoint?: Checkpoint,
): Promise<Audio> {
  if (count === audio.channels.length) return audio;
  if (!needsDownmix(audio.channels.length, count)) return { ...audio, channels: fitChannels(audio, count) };
  const mix = (from: number, to: number) =>
    mixChannels(
      audio.channels.map((channel) => channel.toArray(from, to)),
      count,
    );
  return { ...audio, channels: await makeChannels(count, audio.channels[0].length, mix, checkpoint) };
}

/** The gains of both sides when converting to or from mono. */
export interface StereoMix {
  readonly left: number;
  readonly right: number;
}

/** Converts samples to `count` channels. `left` and `right` apply from stereo to mono, and from mono to stereo. */
export function mixChannels(
  channels: readonly Float32Array[],
  count: number,
  { left, right }: StereoMix = { left: 0.5, right: 0.5 },
): readonly Float32Array[] {
  if (channels.length === count) return channels;
  if (count === 1) return [mixToMono(channels, channels.length === 2 ? [left, right] : undefined)];
  if (channels.length === 1 && count === 2) {
    return [left, right].map((gain) =>
      gain === 1 ? channels[0] : channels[0].map((sample) => sample * gain),
    );
  }
  if (needsDownmix(channels.length, count)) return downmixSurround(channels);
  return Array.from({ length: count }, (_, i) => channels[i] ?? channels[channels.length - 1]);
}

/** Downmixes 5.1 and more to stereo. */
function downmixSurround(channels: readonly Float32Array[]): Float32Array[] {
  return [0, 1].map((side) => {
    const gains = fileDownmix(channels.length).filter(({ to }) => to === side);
    return mixToMono(
      gains.map(({ from }) => channels[from]),
      gains.map(({ gain }) => gain),
    );
  });
}

/** Mixes several channels to one. Without gains: their average. */
export function mixToMono(
  channels: readonly Float32Array[],
  gains: readonly number[] = channels.map(() => 1 / channels.length),
): Float32Array<ArrayBuffer> {
  const mono = new Float32Array(channels[0]?.length ?? 0);
  for (let i = 0; i < mono.length; i++) {
    let sum = 0;
    for (let channel = 0; channel < channels.length; channel++) sum += channels[channel][i] * gains[channel];
    mono[i] = sum;
  }
  return mono;
}
