import type { Checkpoint } from '../core/pacing';
import { runInSlices } from '../core/ui/progress';
import { getResamplerSettings, loadDsp } from '../engine/dsp';
import type { ResamplerSettings } from '../engine/resampler-settings';
import { StreamResampler } from '../engine/stream-resampler';
import type { AudioClip } from './edits';
import { blockFrames, SampleChannel } from './samples';

/**
 * A clip at the rate of the document that is to take it, also when a conversion changes that meanwhile.
 * Resolves to null when the user cancels.
 */
export async function conformRate(
  clip: AudioClip,
  document: { readonly sampleRate: number },
): Promise<AudioClip | null> {
  let conformed: AudioClip | null = clip;
  while (conformed && conformed.sampleRate !== document.sampleRate) {
    const { sampleRate } = document;
    conformed = await runInSlices('Resampling', async (checkpoint) => {
      const channels = await resampleChannels(clip.channels, clip.sampleRate, sampleRate, checkpoint);
      return { sampleRate, channels };
    });
  }
  return conformed;
}

/** All channels at another rate, piece by piece, so that the page goes on answering. */
export async function resampleChannels(
  channels: readonly SampleChannel[],
  fromRate: number,
  toRate: number,
  checkpoint: Checkpoint,
  settings: Partial<ResamplerSettings> = {},
): Promise<SampleChannel[]> {
  const resampled: SampleChannel[] = [];
  for (const channel of channels) {
    const share = (done: number) => checkpoint((resampled.length + done) / channels.length);
    resampled.push(await resampleChannel(channel, fromRate, toRate, share, settings));
  }
  return resampled;
}

async function resampleChannel(
  channel: SampleChannel,
  fromRate: number,
  toRate: number,
  checkpoint: Checkpoint,
  settings: Partial<ResamplerSettings>,
): Promise<SampleChannel> {
  const samples = new Float32Array(Math.round((channel.length * toRate) / fromRate));
  let length = 0;
  const take = (converted: Float32Array) => {
    samples.set(converted, length);
    length += converted.length;
  };
  const resampler = new StreamResampler(await loadDsp(), fromRate, toRate, {
    ...getResamplerSettings(),
    ...settings,
  });
  try {
    for (let start = 0; start < channel.length; start += blockFrames) {
      const end = Math.min(channel.length, start + blockFrames);
      resampler.process(channel.toArray(start, end), take);
      await checkpoint(end / channel.length);
    }
    resampler.flush(take);
  } finally {
    resampler.free();
  }
  return SampleChannel.fromSamples(samples);
}
