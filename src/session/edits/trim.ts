import { newId } from '../../core/documents/new-id';
import type { FrameSpan } from '../../core/frame-spans';
import { clamp, modulo } from '../../core/numbers';
import { shiftEnvelope } from '../graph/levels';
import { clipEnd, clipsInRange } from '../queries';
import type { Clip, ClipEdge, ClipFade, Envelope, SessionState, TrackParameter } from '../records';
import { replaceClips, updateClips } from './clips';
import { cutClips } from './cut-clips';
import { cropEnvelope, splitEnvelope } from './envelopes';
import { cutFade } from './fades';
import { withChanges } from './with-changes';

/** Returns the length of a source in frames. Undefined: unlimited, as for missing media. */
export type SourceLengths = (sourceId: string) => number | undefined;

const unknownLength: SourceLengths = () => undefined;

/** Splits a clip. Returns null if the frame is outside of it. The left piece keeps the id. */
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

/** Splits clips at a frame. `ids` null: all clips that contain it. */
export function splitClipsAt(
  state: SessionState,
  ids: Iterable<string> | null,
  frame: number,
  sourceLength?: SourceLengths,
): SessionState {
  return cutClips(state, ids, (clip) => splitClip(clip, frame, sourceLength) ?? [clip]);
}

/** Crops clips to a range. The pieces sound as the clips do there. */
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

/** Switches the looping of clips on or off. The first frame that they play stays the same. */
export function loopClips(
  state: SessionState,
  ids: Iterable<string>,
  loop: boolean,
  sourceLength: SourceLengths,
): SessionState {
  return updateClips(state, ids, (clip) => ({ loop, offset: wrapLoop(clip, clip.offset, sourceLength) }));
}

/** The selection after clips were split: the right pieces, so that the next split can follow. */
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

/** The selection after time was deleted: all remaining pieces, so that the next deletion applies to them, too. */
export function selectionAfterDeletion(
  before: SessionState,
  after: SessionState,
  selected: ReadonlySet<string>,
): string[] {
  const pieces = new Set([...selected, ...selectionAfterSplit(before, after, selected)]);
  return after.clips.map(({ id }) => id).filter((id) => pieces.has(id));
}

/**
 * Moves an edge of a clip without moving its audio, up to the opposite edge and the ends of its source. A source length
 * of 0 stands for missing media and sets no limit.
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

/** Trims clips to a range. Those that are entirely outside stay as they are. */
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
  const fitEnvelope = (points: Envelope, param: TrackParameter) =>
    length < clip.length ? cropEnvelope(points, param, by, length) : shiftEnvelope(points, -by);
  /** A fade moves with its edge, unless it was cut: then it stays at its position. */
  const fadeAt = (fade: ClipFade, side: ClipEdge, moved: number) => {
    if (side !== edge) return cutFade(fade, 0, length);
    const shortened = fade.cut ? cutFade(fade, moved, length) : shortenFade(fade, length);
    return withChanges(shortened, { beyond: undefined, kept: undefined });
  };
  return {
    ...clip,
    start: from,
    offset: loop ? wrapOffset(offset + by, available) : offset + by,
    length,
    fadeIn: fadeAt(clip.fadeIn, 'in', by),
    fadeOut: fadeAt(clip.fadeOut, 'out', clipEnd(clip) - to),
    volumeEnv: fitEnvelope(clip.volumeEnv, 'volume'),
    panEnv: fitEnvelope(clip.panEnv, 'pan'),
  };
}

/** Moves the audio of a clip within its edges. Positive `frames`: to the right. */
export function slipClip(
  state: SessionState,
  id: string,
  frames: number,
  sourceLength?: number,
): SessionState {
  const available = sourceLength || Number.POSITIVE_INFINITY;
  return updateClips(state, [id], ({ locked, loop, offset, length }) => {
    if (locked) return {};
    const newOffset = offset - Math.round(frames);
    return {
      offset: loop ? wrapOffset(newOffset, available) : clamp(newOffset, 0, Math.max(0, available - length)),
    };
  });
}

/** Wraps the offset of a looped clip around the end of its source. */
function wrapLoop({ loop, sourceId }: Clip, offset: number, sourceLength: SourceLengths): number {
  return loop ? wrapOffset(offset, sourceLength(sourceId) || Number.POSITIVE_INFINITY) : offset;
}

/** Wraps an offset that is before the start or after the end of the source. */
function wrapOffset(offset: number, sourceLength: number): number {
  if (!Number.isFinite(sourceLength)) return Math.max(0, offset);
  return modulo(offset, sourceLength);
}

/**
 * Shortens clips that extend beyond the end of a source, except loops. `originalOf` returns a clip as it was before it
 * was shortened, to restore what is available again.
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

/** Limits the length of a fade. */
export function shortenFade(fade: ClipFade, maxLength: number): ClipFade {
  return fade.length > maxLength ? withChanges(fade, { length: maxLength, cut: undefined }) : fade;
}
