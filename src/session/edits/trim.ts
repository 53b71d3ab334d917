import { newId } from '../../core/documents/new-id';
import type { FrameSpan } from '../../core/frame-spans';
import { clamp, modulo } from '../../core/numbers';
import { shiftEnvelope } from '../graph/levels';
import { clipEnd, clipsInRange } from '../queries';
import type { Clip, ClipEdge, ClipFade, Envelope, SessionState, TrackLevel } from '../records';
import { replaceClips, updateClips } from './clips';
import { cutClips } from './cut-clips';
import { cropEnvelope, splitEnvelope } from './envelopes';
import { cutFade } from './fades';
import { withChanges } from './with-changes';

/** How long a source is, by its id. One that is missing, or that nobody asks for, has no end. */
export type SourceLengths = (sourceId: string) => number | undefined;

const unknownLength: SourceLengths = () => undefined;

/** Cuts a clip in two, or gives null when the frame lies outside it. The left piece keeps the clip's id. */
export function splitClip(
  clip: Clip,
  frame: number,
  sourceLength = unknownLength,
): [left: Clip, right: Clip] | null {
  const at = Math.round(frame) - clip.start;
  const rest = clip.length - at;
  if (at <= 0 || rest <= 0) return null;
  const volume = splitEnvelope(clip.volumeEnv, 'volume', at);
  const pan = splitEnvelope(clip.panEnv, 'pan', at);
  const left: Clip = {
    ...clip,
    length: at,
    fadeIn: cutFade(clip.fadeIn, 0, at),
    fadeOut: cutFade(clip.fadeOut, rest, at),
    volumeEnv: volume[0],
    panEnv: pan[0],
  };
  const right: Clip = {
    ...clip,
    id: newId('c'),
    start: clip.start + at,
    offset: wrapLoop(clip, clip.offset + at, sourceLength),
    length: rest,
    fadeIn: cutFade(clip.fadeIn, at, rest),
    fadeOut: cutFade(clip.fadeOut, 0, rest),
    volumeEnv: volume[1],
    panEnv: pan[1],
  };
  return [left, right];
}

/** Cuts clips in two at a frame. Null: all that lie there. */
export function splitClipsAt(
  state: SessionState,
  ids: Iterable<string> | null,
  frame: number,
  sourceLength?: SourceLengths,
): SessionState {
  return cutClips(state, ids, (clip) => splitClip(clip, frame, sourceLength) ?? [clip]);
}

/** What clips play between two frames, as pieces that sound as the clips do there. */
export function piecesWithin(
  state: SessionState,
  clips: readonly Clip[],
  [start, end]: FrameSpan,
  sourceLength?: SourceLengths,
): readonly Clip[] {
  const listed = new Set(clipsInRange({ clips }, start, end));
  const cut = cutClips(state, null, (clip) => {
    if (!listed.has(clip)) return [];
    const [beforeEnd] = splitClip(clip, end) ?? [clip];
    return [splitClip(beforeEnd, start, sourceLength)?.[1] ?? beforeEnd];
  });
  return cut.clips;
}

/** Ends the loop of clips, or has them loop. What they begin with stays the same. */
export function loopClips(
  state: SessionState,
  ids: Iterable<string>,
  loop: boolean,
  sourceLength: SourceLengths,
): SessionState {
  return updateClips(state, ids, (clip) => ({ loop, offset: wrapLoop(clip, clip.offset, sourceLength) }));
}

/** What a selection comes to when its clips are cut: the pieces behind the cut, so that the next one can follow. */
export function selectionAfterSplit(
  before: SessionState,
  after: SessionState,
  selected: ReadonlySet<string>,
): string[] {
  const known = new Set(before.clips.map(({ id }) => id));
  const rightPieces = new Map<string, string>();
  for (const [index, { id }] of after.clips.entries()) {
    if (!known.has(id)) rightPieces.set(after.clips[index - 1].id, id);
  }
  return Array.from(selected, (id) => rightPieces.get(id) ?? id);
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
  sourceLength = unknownLength,
): SessionState {
  return replaceClips(state, ids, (clip) => {
    if (clip.start >= end || clipEnd(clip) <= start) return clip;
    const length = sourceLength(clip.sourceId);
    const trimmed = clip.start < start ? trimEdge(clip, 'in', start, length) : clip;
    return clipEnd(trimmed) > end ? trimEdge(trimmed, 'out', end, length) : trimmed;
  });
}

function trimEdge(clip: Clip, edge: ClipEdge, frame: number, sourceLength?: number): Clip {
  const { start, offset, loop } = clip;
  const available = sourceLength || Number.POSITIVE_INFINITY;
  const at = Math.round(frame);
  let [from, to] = [start, clipEnd(clip)];
  if (edge === 'in') from = clamp(at, loop ? 0 : Math.max(0, start - offset), to - 1);
  else to = clamp(at, start + 1, loop ? Number.POSITIVE_INFINITY : start + Math.max(1, available - offset));
  const [by, length] = [from - start, to - from];
  if (clip.locked || length === clip.length) return clip;
  const keep = (points: Envelope, level: TrackLevel) =>
    length < clip.length ? cropEnvelope(points, level, by, length) : shiftEnvelope(points, -by);
  /** An edge takes its fade along, unless a cut has fixed that to its place. */
  const fadeAt = (fade: ClipFade, side: ClipEdge, moved: number) => {
    if (side !== edge) return cutFade(fade, 0, length);
    const kept = fade.cut ? cutFade(fade, moved, length) : shortenFade(fade, length);
    return withChanges(kept, { beyond: undefined, kept: undefined });
  };
  return {
    ...clip,
    start: from,
    offset: loop ? wrapOffset(offset + by, available) : offset + by,
    length,
    fadeIn: fadeAt(clip.fadeIn, 'in', by),
    fadeOut: fadeAt(clip.fadeOut, 'out', clipEnd(clip) - to),
    volumeEnv: keep(clip.volumeEnv, 'volume'),
    panEnv: keep(clip.panEnv, 'pan'),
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

/** Where a clip begins in its source: a loop runs round in that. */
function wrapLoop({ loop, sourceId }: Clip, offset: number, sourceLength: SourceLengths): number {
  return loop ? wrapOffset(offset, sourceLength(sourceId) || Number.POSITIVE_INFINITY) : offset;
}

/** Where a loop stands that would begin before or behind its source. */
function wrapOffset(offset: number, sourceLength: number): number {
  if (!Number.isFinite(sourceLength)) return Math.max(0, offset);
  return modulo(offset, sourceLength);
}

/**
 * Shortens the clips that play more of a source than is left of it. Loops go on. `wholeOf` knows what a clip was before
 * it was shortened: it gets back what there is again.
 */
export function fitClipsToSource(
  state: SessionState,
  sourceId: string,
  sourceLength: number,
  originalOf = (clip: Clip) => clip,
): SessionState {
  return replaceClips(state, null, (clip) => {
    if (clip.sourceId !== sourceId || clip.loop) return clip;
    const original = originalOf(clip);
    const offset = Math.min(original.offset, Math.max(0, sourceLength - 1));
    const length = Math.max(1, Math.min(original.length, sourceLength - offset));
    if (offset === clip.offset && length === clip.length) return clip;
    const fadeIn = shortenFade(original.fadeIn, length);
    const fadeOut = shortenFade(original.fadeOut, length);
    return { ...clip, offset, length, fadeIn, fadeOut };
  });
}

/** A fade that reaches no further than the clip. */
export function shortenFade(fade: ClipFade, maxLength: number): ClipFade {
  return fade.length > maxLength ? withChanges(fade, { length: maxLength, cut: undefined }) : fade;
}
