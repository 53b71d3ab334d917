import { UserError } from '../core/command';
import type { AudioClip } from './edits';

/** The clip at the rate of the document that is to take it. */
export async function conformRate<Clip extends AudioClip>(
  clip: Clip,
  document: { readonly sampleRate: number },
): Promise<AudioClip> {
  if (clip.sampleRate === document.sampleRate) return clip;
  throw new UserError('Resampling is not built yet.');
}
