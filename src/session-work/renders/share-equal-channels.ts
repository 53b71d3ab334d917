import { SampleChannel } from '../../audio/samples';

type Samples = Float32Array<ArrayBuffer>;

/** Converts a block of a mix to channels that share memory if they are equal or silent. Returns the unused arrays. */
export function shareEqualChannels(mixed: readonly Samples[]): {
  channels: SampleChannel[];
  unused: Samples[];
} {
  const channels: SampleChannel[] = [];
  const unused: Samples[] = [];
  for (const samples of mixed) {
    const equal = channels.findIndex((_, c) => samples.every((sample, i) => sample === mixed[c][i]));
    if (equal >= 0) channels.push(channels[equal]);
    else if (samples.every((sample) => sample === 0)) channels.push(SampleChannel.silence(samples.length));
    else {
      channels.push(SampleChannel.fromSamples(samples));
      continue;
    }
    unused.push(samples);
  }
  return { channels, unused };
}
