import { runInSlices } from '../core/ui/progress';
import { convertChannelCount, needsDownmix } from './channels';
import type { AudioClip } from './edits';
import { resampleChannels } from './resample';

/** The sample rate and channels that a clip is converted for. */
interface TargetFormat {
  readonly sampleRate: number;
  readonly channelCount: number;
}

/**
 * Converts a clip for a document: resamples it, and downmixes it if the document has fewer channels. Starts over if the
 * document is converted meanwhile. Resolves to null when the user cancels.
 */
export async function conformClip(clip: AudioClip, document: TargetFormat): Promise<AudioClip | null> {
  let conformed: AudioClip | null = clip;
  while (conformed && !hasFormatOf(conformed, document)) {
    const { sampleRate, channelCount } = document;
    const title =
      sampleRate === clip.sampleRate ? `Mixing to ${channelCount === 1 ? 'Mono' : 'Stereo'}` : 'Resampling';
    conformed = await runInSlices(title, async (checkpoint) => {
      const isMixed = needsDownmix(clip.channels.length, channelCount);
      const { channels } = isMixed ? await convertChannelCount(clip, channelCount, checkpoint) : clip;
      if (sampleRate === clip.sampleRate) return { sampleRate, channels };
      return {
        sampleRate,
        channels: await resampleChannels(channels, clip.sampleRate, sampleRate, checkpoint),
      };
    });
  }
  return conformed;
}

function hasFormatOf({ sampleRate, channels }: AudioClip, document: TargetFormat): boolean {
  return sampleRate === document.sampleRate && !needsDownmix(channels.length, document.channelCount);
}
