import type { FrameRange } from '../../engine/mix/play-path';

/** A part of a recording, and where in the session it begins. All in frames. */
export interface TakeSlice {
  readonly start: number;
  readonly length: number;
  readonly at: number;
}

/**
 * What of a recording stays that began at `from`: all of it or, with a selection, what falls into that. In a loop that
 * is one take for each whole pass, or what there is of the first one.
 */
export function splitTakes(
  length: number,
  from: number,
  punch: FrameRange | null,
  loop = false,
): TakeSlice[] {
  if (!punch) return length > 0 ? [{ start: 0, length, at: from }] : [];
  const { start: at, end } = punch;
  const first = at - from;
  const span = end - at;
  const recorded = length - first;
  if (recorded <= 0 || span <= 0) return [];
  const passes = loop ? Math.max(1, Math.floor(recorded / span)) : 1;
  return Array.from({ length: passes }, (_, pass) => {
    const start = first + pass * span;
    return { start, length: Math.min(span, length - start), at };
  });
}
