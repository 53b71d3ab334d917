import { replaceClips } from '../edits/clips';
import type { Clip, ClipFade, ClipStretch, Envelope, SessionState } from '../records';
import {
  activeRatio,
  isStretchActive,
  patchStretch,
  type StretchSettings,
  stretchSettings,
} from './settings';

export type StretchPatch = Partial<StretchSettings> & {
  /** The new start of the clip, such as when its left edge was dragged. */
  start?: number;
};

/** Returns the id of the source for a stretched version of another one. */
export type DeriveStretch = (sourceId: string, settings: ClipStretch) => string;

/** Changes the stretch settings of clips. Locked clips keep their length and position, but their pitch can change. */
export function stretchClips(
  state: SessionState,
  ids: Iterable<string>,
  patch: StretchPatch | ((clip: Clip) => StretchPatch | null),
  derive: DeriveStretch,
): SessionState {
  return replaceClips(state, ids, (clip) => {
    const requested = typeof patch === 'function' ? patch(clip) : patch;
    const allowed = requested && clip.locked ? keepLength(clip, requested) : requested;
    return allowed ? stretchClip(clip, allowed, derive) : clip;
  });
}

/**
 * The part of a patch that applies to a locked clip. Switching off a stretch would change its length, unless the ratio
 * is 1.
 */
function keepLength(clip: Clip, { ratio: _, start: __, ...rest }: StretchPatch): StretchPatch | null {
  return rest.mode === 'off' && activeRatio(stretchSettings(clip)) !== 1 ? null : rest;
}

/** Stretches a clip: scales its length, offset, fades and envelopes, and makes it play the matching source. */
export function stretchClip(clip: Clip, { start, ...patch }: StretchPatch, derive: DeriveStretch): Clip {
  const current = stretchSettings(clip);
  const next = patchStretch(current, patch);
  const stretch = next.mode === 'off' ? null : next;
  const sourceId = isStretchActive(next) ? derive(next.sourceId, next) : next.sourceId;
  const newStart = start === undefined ? clip.start : Math.max(0, Math.round(start));
  if (sourceId === clip.sourceId && newStart === clip.start && isSame(stretch, clip.stretch)) return clip;
  const oldRatio = activeRatio(current);
  const ratio = activeRatio(next);
  const factor = ratio / oldRatio;
  const length = Math.max(1, Math.round((clip.length / oldRatio) * ratio));
  const scale = (frames: number) => Math.round(frames * factor);
  const scaleFade = (fade: ClipFade): ClipFade => {
    if (factor === 1) return fade;
    const { cut, beyond, kept, ...rest } = fade;
    return {
      ...rest,
      length: Math.min(length, scale(fade.length)),
      ...(cut && { cut: [scale(cut[0]), scale(cut[1])] }),
      ...(beyond && { beyond: scale(beyond) }),
    };
  };
  return {
    ...clip,
    start: newStart,
    length,
    offset: Math.max(0, Math.round((clip.offset / oldRatio) * ratio)),
    fadeIn: scaleFade(clip.fadeIn),
    fadeOut: scaleFade(clip.fadeOut),
    volumeEnv: scaleEnvelope(clip.volumeEnv, factor, length),
    panEnv: scaleEnvelope(clip.panEnv, factor, length),
    sourceId,
    stretch,
  };
}

function isSame(a: ClipStretch | null, b: ClipStretch | null): boolean {
  if (!a || !b) return a === b;
  return (Object.keys(a) as (keyof ClipStretch)[]).every((key) => a[key] === b[key]);
}

/** Of several points at one frame, keeps the first one. The last point of the envelope always stays. */
function scaleEnvelope(points: Envelope, factor: number, length: number): Envelope {
  if (factor === 1) return points;
  return points
    .map(({ t, v }) => ({ t: Math.min(length, Math.max(0, Math.round(t * factor))), v }))
    .filter(({ t }, i, all) => i === all.length - 1 || i === 0 || t !== all[i - 1].t);
}
