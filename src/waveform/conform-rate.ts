import { type Checkpoint, runWithProgress } from '../core/ui/progress';
import { getResamplerSettings, loadDsp } from '../engine/dsp';
import type { ResamplerSettings } from '../engine/resampler-settings';
import type { AudioClip } from './edits';
import { SampleChannel } from './samples';

const pieceFrames = 65536;
/** What the resampler may write beyond a piece's share, having held it back before. */
const spareFrames = 1024;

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
    conformed = await runWithProgress('Resampling', async (checkpoint) => {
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
  const dsp = await loadDsp();
  const { quality, filter } = { ...getResamplerSettings(), ...settings };
  const room = Math.ceil((pieceFrames * toRate) / fromRate) + spareFrames;
  const input = dsp.floats(pieceFrames);
  const output = dsp.floats(room);
  const resampler = dsp.x.rs_new_q!(fromRate, toRate, quality, filter ? 1 : 0);
  const samples = new Float32Array(Math.round((channel.length * toRate) / fromRate));
  let length = 0;
  const take = (count: number) => {
    samples.set(output.view().subarray(0, count), length);
    length += count;
  };
  try {
    for (let start = 0; start < channel.length; start += pieceFrames) {
      const count = Math.min(pieceFrames, channel.length - start);
      channel.read(start, input.view(), 0, count);
      take(dsp.x.rs_process(resampler, input.ptr, count, output.ptr, room));
      await checkpoint((start + count) / channel.length);
    }
    take(dsp.x.rs_flush(resampler, output.ptr, room));
  } finally {
    dsp.x.rs_free(resampler);
    output.free();
    input.free();
  }
  return SampleChannel.fromSamples(samples);
}
