import type { Checkpoint } from '../core/pacing';
import { makeChannels } from './make-channels';
import { SampleChannel } from './samples';

/** As many channels as wanted: the last one repeats, surplus ones go. Copies no samples. */
export function fitChannels(
  { channels }: { readonly channels: readonly SampleChannel[] },
  count: number,
): SampleChannel[] {
  return Array.from({ length: count }, (_, i) => channels[i] ?? channels.at(-1) ?? SampleChannel.empty());
}

/** Down to mono as the mean of all channels; any other count as `fitChannels` does it. */
export async function convertChannelCount<Audio extends { readonly channels: readonly SampleChannel[] }>(
  audio: Audio,
  count: number,
  checkpoint?: Checkpoint,
): Promise<Audio> {
  if (count === audio.channels.length) return audio;
  if (count !== 1) return { ...audio, channels: fitChannels(audio, count) };
  const length = audio.channels[0]?.length ?? 0;
  const mix = (from: number, to: number) => [
    mixToMono(audio.channels.map((channel) => channel.toArray(from, to))),
  ];
  return { ...audio, channels: await makeChannels(1, length, mix, checkpoint) };
}

/** One channel out of several, each times its gain. Without gains it is their mean. */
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
