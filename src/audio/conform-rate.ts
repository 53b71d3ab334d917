import { runInSlices } from '../core/ui/progress';
import type { AudioClip } from './edits';
import { resampleChannels } from './resample';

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
