import { normalizeEnvelope } from '../edits/envelopes';
import { shortenFade } from '../edits/trim';
import type { Clip, Envelope } from '../records';
import { withoutRemix } from '../remix/edits';
import { unstretchedSpan } from '../stretch/settings';
import type { PlayedAudio } from './settings';

/**
 * What a clip plays without a change of its duration: of a piece that was cut from it, the same passage of the original.
 */
export function originalAudio(clip: Clip): PlayedAudio {
  const orig = clip.soundAssistant?.duration?.orig;
  if (!orig) {
    const { sourceId, offset, length, loop, stretch, remix } = clip;
    return { sourceId, offset, length, loop, stretch, remix };
  }
  // It may have been stretched or remixed since.
  const { offset, length } = unstretchedSpan(withoutRemix(clip));
  const { ratio = length / orig.length, ...played } = orig;
  return {
    ...played,
    offset: orig.offset + Math.round(offset / ratio),
    length: Math.max(1, Math.round(length / ratio)),
  };
}

/** The clip with other audio in the place of what it plays. Its envelopes keep their places in the sound. */
export function playInstead(clip: Clip, played: PlayedAudio): Clip {
  const { length } = played;
  const scale = (points: Envelope) =>
    normalizeEnvelope(
      points.map(({ t, v }) => ({ t: (t * length) / clip.length, v })),
      length,
    );
  return {
    ...clip,
    ...played,
    fadeIn: shortenFade(clip.fadeIn, length),
    fadeOut: shortenFade(clip.fadeOut, length),
    volumeEnv: scale(clip.volumeEnv),
    panEnv: scale(clip.panEnv),
  };
}

/** The clip as long as it was. A locked one keeps its length. */
export function restoreOriginal(clip: Clip): Clip {
  if (!clip.soundAssistant?.duration?.orig || clip.locked) return clip;
  return { ...playInstead(clip, originalAudio(clip)), soundAssistant: forgetOriginal(clip) };
}

/** The settings of a clip whose audio is no longer made from any other. */
export function forgetOriginal({ soundAssistant }: Clip): Clip['soundAssistant'] {
  const duration = soundAssistant?.duration;
  return duration?.orig ? { ...soundAssistant!, duration: { ...duration, orig: null } } : soundAssistant;
}
