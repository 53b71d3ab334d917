import type { FrameRange } from '../../core/frame-range';
import { addClips, updateClips } from '../../session/edits/clips';
import { setClipFadeMode } from '../../session/edits/fades';
import type { Clip, SessionState } from '../../session/records';

/** A part of a recording, and the frame `at` of the session at which its clip starts. All in frames. */
export interface TakeSlice {
  readonly start: number;
  readonly length: number;
  readonly at: number;
}

/**
 * Splits a recording that started at `from` into takes. Without a punch range, it is a single take. With one, the audio
 * outside is dropped, and each pass of a loop is a take. A further pass of at most `minLength` frames is dropped, since
 * it is only the time that it took to stop.
 */
export function splitTakes(
  length: number,
  from: number,
  punch: FrameRange | null,
  loop = false,
  minLength = 0,
): TakeSlice[] {
  if (!punch) return length > 0 ? [{ start: 0, length, at: from }] : [];
  const { start: at, end } = punch;
  const offset = at - from;
  const passLength = end - at;
  const recorded = length - offset;
  if (recorded <= 0 || passLength <= 0) return [];
  const completePasses = Math.floor(recorded / passLength);
  const rest = recorded - completePasses * passLength;
  const passes = loop ? Math.max(1, rest > minLength ? completePasses + 1 : completePasses) : 1;
  return Array.from({ length: passes }, (_, pass) => {
    const start = offset + pass * passLength;
    return { start, length: Math.min(passLength, length - start), at };
  });
}

/** Returns the index of the last complete take. */
export function lastCompleteTake(takes: readonly { readonly length: number }[]): number {
  return takes.findLastIndex(({ length }) => length === takes[0].length);
}

/**
 * Adds the takes of each track, of which one is audible. They don't crossfade with the clips below, since a newly sung
 * phrase would fade in over the old one.
 */
export function addTakes(state: SessionState, takes: readonly (readonly Clip[])[]): SessionState {
  const clips = takes.flat();
  const ids = clips.map(({ id }) => id);
  const mutedIds = takes.flatMap((list) => list.toSpliced(lastCompleteTake(list), 1).map(({ id }) => id));
  const withoutFadeIn = setClipFadeMode(addClips(state, clips), ids, 'in', 'none');
  return updateClips(setClipFadeMode(withoutFadeIn, ids, 'out', 'none'), mutedIds, { mute: true });
}
