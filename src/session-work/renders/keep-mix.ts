import { SampleChannel } from '../../audio/samples';

type Samples = Float32Array<ArrayBuffer>;

/** A stretch of a mix as channels, and the arrays that they did not need: silence and equal sides share their memory. */
export function keepMix(mixed: readonly Samples[]): { channels: SampleChannel[]; unused: Samples[] } {
  const channels: SampleChannel[] = [];
  const unused: Samples[] = [];
  for (const samples of mixed) {
    const twin = channels.findIndex((_, c) => samples.every((sample, i) => sample === mixed[c][i]));
    if (twin >= 0) channels.push(channels[twin]);
    else if (samples.every((sample) => sample === 0)) channels.push(SampleChannel.silence(samples.length));
    else {
      channels.push(SampleChannel.fromSamples(samples));
      continue;
    }
    unused.push(samples);
  }
  return { channels, unused };
}
