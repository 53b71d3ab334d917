import { SampleChannel } from './samples';

/** As many channels as wanted: the last one repeats, surplus ones go. Copies no samples. */
export function fitChannels(
  { channels }: { readonly channels: readonly SampleChannel[] },
  count: number,
): SampleChannel[] {
  return Array.from({ length: count }, (_, i) => channels[i] ?? channels.at(-1) ?? SampleChannel.empty());
}

/** Down to mono as the mean of all channels; any other count as `fitChannels` does it. */
export function convertChannelCount<Audio extends { readonly channels: readonly SampleChannel[] }>(
  audio: Audio,
  count: number,
): Audio {
  if (count === audio.channels.length) return audio;
  const channels =
    count === 1
      ? [SampleChannel.fromSamples(mixToMono(audio.channels.map((channel) => channel.toArray())))]
      : fitChannels(audio, count);
  return { ...audio, channels };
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
