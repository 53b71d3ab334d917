import { normalizeEnvelope } from '../edits/envelopes';
import { shortenFade } from '../edits/trim';
import type { Clip, Envelope } from '../records';
import { withoutRemix } from '../remix/edits';
import { unstretchedSpan } from '../stretch/settings';
import type { PlayedAudio } from './settings';

/**
 * The audio of a clip before its duration was changed. For a piece of a split clip, the matching range of the original.
 */
export function originalAudio(clip: Clip): PlayedAudio {
  const orig = clip.soundAssistant?.duration?.orig;
  if (!orig) {
    const { sourceId, offset, length, loop, stretch, remix } = clip;
    return { sourceId, offset, length, loop, stretch, remix };
  }
  // The clip may have been stretched or remixed since.
  const { offset, length } = unstretchedSpan(withoutRemix(clip));
  const { ratio = length / orig.length, ...played } = orig;
  return {
    ...played,
    offset: orig.offset + Math.round(offset / ratio),
    length: Math.max(1, Math.round(length / ratio)),
  };
}

/** Replaces the audio of a clip. Its envelopes are scaled to the new length. */
export function replaceClipAudio(clip: Clip, played: PlayedAudio): Clip {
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

/** Restores the original duration of a clip, unless it is locked. */
export function restoreOriginal(clip: Clip): Clip {
  if (!clip.soundAssistant?.duration?.orig || clip.locked) return clip;
  return { ...replaceClipAudio(clip, originalAudio(clip)), soundAssistant: forgetOriginal(clip) };
}

/** The settings of a clip without the reference to its original audio. */
export function forgetOriginal({ soundAssistant }: Clip): Clip['soundAssistant'] {
  const duration = soundAssistant?.duration;
  return duration?.orig ? { ...soundAssistant!, duration: { ...duration, orig: null } } : soundAssistant;
}
