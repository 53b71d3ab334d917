import type { Checkpoint } from '../core/yielder';
import { loadDsp } from '../engine/dsp';
import type { ResamplerSettings } from '../engine/resampler-settings';
import { getResamplerSettings } from '../engine/resampler-settings';
import { StreamResampler } from '../engine/stream-resampler';
import { blockFrames, SampleChannel } from './samples';

/** Resamples all channels piece by piece, to keep the page responsive. */
export async function resampleChannels(
  channels: readonly SampleChannel[],
  fromRate: number,
  toRate: number,
  checkpoint: Checkpoint,
  settings: Partial<ResamplerSettings> = {},
): Promise<SampleChannel[]> {
  const resampled: SampleChannel[] = [];
  for (const channel of channels) {
    const reportChannel = (done: number) => checkpoint((resampled.length + done) / channels.length);
    resampled.push(await resampleChannel(channel, fromRate, toRate, reportChannel, settings));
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
  const frames = Math.round((channel.length * toRate) / fromRate);
  // Each block gets its own buffer. Otherwise, one second that is kept of an hour would keep the whole hour in memory.
  const blocks: Float32Array[] = [];
  let length = 0;
  const append = (converted: Float32Array) => {
    for (let done = 0; done < converted.length; ) {
      const filled = length % blockFrames;
      if (filled === 0) blocks.push(new Float32Array(Math.min(blockFrames, frames - length)));
      const run = Math.min(converted.length - done, blockFrames - filled);
      blocks[blocks.length - 1].set(converted.subarray(done, done + run), filled);
      done += run;
      length += run;
    }
  };
  const resampler = new StreamResampler(await loadDsp(), fromRate, toRate, {
    ...getResamplerSettings(),
    ...settings,
  });
  try {
    for (let start = 0; start < channel.length; start += blockFrames) {
      const end = Math.min(channel.length, start + blockFrames);
      resampler.process(channel.toArray(start, end), append);
      await checkpoint(end / channel.length);
    }
    resampler.flush(append);
  } finally {
    resampler.free();
  }
  return SampleChannel.empty().concat(...blocks.map((samples) => SampleChannel.fromSamples(samples)));
}
