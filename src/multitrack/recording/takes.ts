import type { FrameRange } from '../../core/frame-range';
import { addClips, updateClips } from '../../session/edits/clips';
import { setClipFadeMode } from '../../session/edits/fades';
import type { Clip, SessionState } from '../../session/records';

/** A part of a recording, and where in the session it begins. All in frames. */
export interface TakeSlice {
  readonly start: number;
  readonly length: number;
  readonly at: number;
}

/**
 * What of a recording stays that began at `from`: all of it or, with a selection, what falls into that. In a loop that
 * is one take for each pass. Of a further one, less than `least` frames are only how long it took to stop.
 */
export function splitTakes(
  length: number,
  from: number,
  punch: FrameRange | null,
  loop = false,
  least = 0,
): TakeSlice[] {
  if (!punch) return length > 0 ? [{ start: 0, length, at: from }] : [];
  const { start: at, end } = punch;
  const first = at - from;
  const span = end - at;
  const recorded = length - first;
  if (recorded <= 0 || span <= 0) return [];
  const whole = Math.floor(recorded / span);
  const more = recorded - whole * span;
  const passes = loop ? Math.max(1, more > least ? whole + 1 : whole) : 1;
  return Array.from({ length: passes }, (_, pass) => {
    const start = first + pass * span;
    return { start, length: Math.min(span, length - start), at };
  });
}

/** The last take that is whole. */
export function takeToHear(takes: readonly { readonly length: number }[]): number {
  return takes.findLastIndex(({ length }) => length === takes[0].length);
}

/**
 * Puts the takes of each track on it, of which one is heard. Takes hide what they were recorded over, where other clips
 * would fade into it: a phrase that is sung anew would begin at no level, over the old one.
 */
export function addTakes(state: SessionState, takes: readonly (readonly Clip[])[]): SessionState {
  const clips = takes.flat();
  const ids = clips.map(({ id }) => id);
  const others = takes.flatMap((list) => list.toSpliced(takeToHear(list), 1).map(({ id }) => id));
  const hiding = setClipFadeMode(addClips(state, clips), ids, 'in', 'none');
  return updateClips(setClipFadeMode(hiding, ids, 'out', 'none'), others, { mute: true });
}
