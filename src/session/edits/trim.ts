import { newId } from '../../core/documents/new-id';
import { clamp } from '../../effects/values';
import { clipEnd } from '../queries';
import type { Clip, ClipEdge, ClipFade, Envelope, SessionState } from '../records';
import { replaceClips, updateClips } from './clips';
import { cropEnvelope, shiftEnvelope, splitEnvelope } from './envelopes';
import { refuseNewCrossfades } from './fades';
import { withChanges } from './with-changes';

/** Cuts a clip in two, or gives null when the frame lies outside it. The left piece keeps the clip's id. */
export function splitClip(clip: Clip, frame: number): [left: Clip, right: Clip] | null {
  const at = Math.round(frame) - clip.start;
  if (at <= 0 || at >= clip.length) return null;
  const { fadeIn, fadeOut } = clip;
  const volume = splitEnvelope(clip.volumeEnv, at);
  const pan = splitEnvelope(clip.panEnv, at);
  const left: Clip = {
    ...clip,
    length: at,
    fadeIn: shortenFade(fadeIn, at),
    fadeOut: { length: 0, curve: fadeOut.curve },
    volumeEnv: volume[0],
    panEnv: pan[0],
  };
  const right: Clip = {
    ...clip,
    id: newId('c'),
    start: clip.start + at,
    offset: clip.offset + at,
    length: clip.length - at,
    fadeIn: { length: 0, curve: fadeIn.curve },
    fadeOut: shortenFade(fadeOut, clip.length - at),
    volumeEnv: volume[1],
    panEnv: pan[1],
  };
  return [left, right];
}

/** Cuts clips in two at a frame. Null: all that lie there. */
export function splitClipsAt(state: SessionState, ids: Iterable<string> | null, frame: number): SessionState {
  return refuseNewCrossfades(
    state,
    replaceClips(state, ids, (clip) => splitClip(clip, frame) ?? clip),
  );
}

/** What a selection comes to when its clips are cut: the pieces behind the cut, so that the next one can follow. */
export function selectionAfterSplit(
  before: SessionState,
  after: SessionState,
  selected: ReadonlySet<string>,
): string[] {
  const known = new Set(before.clips.map(({ id }) => id));
  const behind = new Map<string, string>();
  for (const [index, { id }] of after.clips.entries()) {
    if (!known.has(id)) behind.set(after.clips[index - 1].id, id);
  }
  return Array.from(selected, (id) => behind.get(id) ?? id);
}

/**
 * Moves an edge of a clip while what it plays stays in its place. Its other edge and its source are the limits. A
 * source that is missing has a length of 0 and limits nothing.
 */
export function trimClip(
  state: SessionState,
  id: string,
  edge: ClipEdge,
  frame: number,
  sourceLength?: number,
): SessionState {
  return replaceClips(state, [id], (clip) => trimEdge(clip, edge, frame, sourceLength));
}

/** Leaves of clips what lies between two frames. Those wholly outside stay as they are. */
export function trimClipsToRange(
  state: SessionState,
  ids: Iterable<string>,
  start: number,
  end: number,
  sourceLength: (sourceId: string) => number | undefined = () => undefined,
): SessionState {
  return replaceClips(state, ids, (clip) => {
    if (clip.start >= end || clipEnd(clip) <= start) return clip;
    const length = sourceLength(clip.sourceId);
    const begun = clip.start < start ? trimEdge(clip, 'in', start, length) : clip;
    return clipEnd(begun) > end ? trimEdge(begun, 'out', end, length) : begun;
  });
}

function trimEdge(clip: Clip, edge: ClipEdge, frame: number, sourceLength?: number): Clip {
  const { start, offset, loop, fadeIn, fadeOut } = clip;
  const available = sourceLength || Number.POSITIVE_INFINITY;
  const at = Math.round(frame);
  let [from, to] = [start, clipEnd(clip)];
  if (edge === 'in') from = clamp(at, loop ? 0 : Math.max(0, start - offset), to - 1);
  else to = clamp(at, start + 1, loop ? Number.POSITIVE_INFINITY : start + Math.max(1, available - offset));
  const [by, length] = [from - start, to - from];
  if (clip.locked || length === clip.length) return clip;
  const keep = (points: Envelope) =>
    length < clip.length ? cropEnvelope(points, by, length) : shiftEnvelope(points, -by);
  return {
    ...clip,
    start: from,
    offset: offset + by < 0 ? wrapOffset(offset + by, available) : offset + by,
    length,
    fadeIn: edge === 'in' ? shortenFade(fadeIn, length) : fadeIn,
    fadeOut: edge === 'out' ? shortenFade(fadeOut, length) : fadeOut,
    volumeEnv: keep(clip.volumeEnv),
    panEnv: keep(clip.panEnv),
  };
}

/** Moves what a clip plays within its edges: to the right with positive frames. */
export function slipClip(
  state: SessionState,
  id: string,
  frames: number,
  sourceLength?: number,
): SessionState {
  const available = sourceLength || Number.POSITIVE_INFINITY;
  return updateClips(state, [id], ({ locked, loop, offset, length }) => {
    if (locked) return {};
    const wanted = offset - Math.round(frames);
    return {
      offset: loop ? wrapOffset(wanted, available) : clamp(wanted, 0, Math.max(0, available - length)),
    };
  });
}

/** Where a loop stands that would begin before or behind its source. */
function wrapOffset(offset: number, sourceLength: number): number {
  if (!Number.isFinite(sourceLength)) return Math.max(0, offset);
  return ((offset % sourceLength) + sourceLength) % sourceLength;
}

/** Shortens the clips that play more of a source than is left of it. Loops go on. */
export function fitClipsToSource(state: SessionState, sourceId: string, length: number): SessionState {
  return replaceClips(state, null, (clip) => {
    if (clip.sourceId !== sourceId || clip.loop || clip.offset + clip.length <= length) return clip;
    const offset = Math.min(clip.offset, Math.max(0, length - 1));
    const left = Math.max(1, Math.min(clip.length, length - offset));
    return {
      ...clip,
      offset,
      length: left,
      fadeIn: shortenFade(clip.fadeIn, left),
      fadeOut: shortenFade(clip.fadeOut, left),
    };
  });
}

/** A fade that reaches no further than the clip. */
export function shortenFade(fade: ClipFade, longest: number): ClipFade {
  return withChanges(fade, { length: Math.min(fade.length, longest) });
}
