import { newId } from '../../core/documents/new-id';
import { replaceClips } from '../edits/clips';
import { cropEnvelope, normalizeEnvelope } from '../edits/envelopes';
import { shortenFade } from '../edits/trim';
import { shiftEnvelope } from '../graph/levels';
import type { Clip, ClipFade, ClipRemix, Envelope, SessionState, TrackParameter } from '../records';
import { type RemixPlan, segmentsLength } from './plan';
import { isRemixed, type RemixSettings, remixSpan } from './settings';

/** Makes a clip play a remix of its music. This replaces time-stretching. */
export function remixClip(
  clip: Clip,
  settings: RemixSettings & { readonly xfade: number },
  { segments, bpm }: Pick<RemixPlan, 'segments' | 'bpm'>,
  sourceId: string,
): Clip {
  const { loop } = clip.remix ?? clip;
  const remix = { ...remixSpan(clip), ...settings, bpm, segments, loop };
  const remixed = { ...clip, sourceId, offset: 0, loop: false, stretch: null, remix };
  return withLength(remixed, Math.max(1, segmentsLength(segments)));
}

/** Restores what clips played before they were remixed. */
export function unremixClips(state: SessionState, ids: Iterable<string>): SessionState {
  return replaceClips(state, ids, withoutRemix);
}

/** Restores the original music of a clip, if it is remixed. */
export function withoutRemix(clip: Clip): Clip {
  if (!clip.remix) return clip;
  const { sourceId, loop = clip.loop } = clip.remix;
  const { offset, length } = originalSpan(clip, clip.remix);
  return withLength({ ...clip, sourceId, offset, loop, remix: null }, length);
}

/**
 * The range of the original music that a clip plays without its remix. A piece of a remix that was split begins with
 * the same music as before and doesn't get longer: otherwise each piece would play the whole song.
 */
function originalSpan(clip: Clip, { offset, length, segments }: ClipRemix): Pick<Clip, 'offset' | 'length'> {
  const [segment] = clip.offset > 0 ? visibleSegments(clip) : [];
  const begin = segment ? segment.offset : offset;
  const ends = [offset + length, ...segments.map(([, to]) => to)];
  const rest = ends.find((end) => end > begin)! - begin;
  const isCut = clip.offset + clip.length < segmentsLength(segments);
  return { offset: begin, length: isCut ? Math.min(rest, clip.length) : rest };
}

/** Changes the length of a clip, and limits its fades and envelopes to it. */
function withLength(clip: Clip, length: number): Clip {
  return {
    ...clip,
    length,
    fadeIn: shortenFade(clip.fadeIn, length),
    fadeOut: shortenFade(clip.fadeOut, length),
    volumeEnv: normalizeEnvelope(clip.volumeEnv, length),
    panEnv: normalizeEnvelope(clip.panEnv, length),
  };
}

/** Splits remixed clips into one clip for each segment. Also returns the ids of these clips. */
export function splitRemixedClips(
  state: SessionState,
  ids: Iterable<string>,
  sourceLength: (sourceId: string) => number,
): { state: SessionState; made: string[] } {
  const made: string[] = [];
  const split = replaceClips(state, ids, (clip) => {
    if (!isRemixed(clip)) return clip;
    const segments = splitRemixedClip(clip, sourceLength(clip.remix!.sourceId) || Number.POSITIVE_INFINITY);
    made.push(...segments.map(({ id }) => id));
    return segments;
  });
  return { state: split, made };
}

/** The part of a segment that a clip plays. */
interface VisibleSegment {
  /** Relative to the start of the clip. */
  readonly start: number;
  readonly offset: number;
  readonly length: number;
}

/** Splits a remixed clip into its segments. Adjacent clips overlap and crossfade, so that they sound like the remix. */
export function splitRemixedClip(clip: Clip, sourceLength = Number.POSITIVE_INFINITY): Clip[] {
  const { sourceId, xfade } = clip.remix!;
  const halfCrossfade = Math.floor(xfade / 2);
  const segments = visibleSegments(clip);
  return segments.map(({ start, offset, length }, k) => {
    const isFirst = k === 0;
    const isLast = k === segments.length - 1;
    const before = isFirst ? 0 : Math.min(halfCrossfade, offset);
    const after = isLast ? 0 : Math.max(0, Math.min(halfCrossfade, sourceLength - offset - length));
    const fullLength = length + before + after;
    const crossfade: ClipFade = { length: 0, curve: 0.5, xf: true };
    const cut = (points: Envelope, param: TrackParameter) =>
      extendToStart(cropEnvelope(points, param, start, length), before);
    return {
      ...clip,
      id: isFirst ? clip.id : newId('c'),
      name: `${clip.name} ${k + 1}`,
      sourceId,
      start: clip.start + start - before,
      offset: offset - before,
      length: fullLength,
      fadeIn: isFirst ? shortenFade(clip.fadeIn, fullLength) : crossfade,
      fadeOut: isLast ? shortenFade(clip.fadeOut, fullLength) : crossfade,
      volumeEnv: cut(clip.volumeEnv, 'volume'),
      panEnv: cut(clip.panEnv, 'pan'),
      stretch: null,
      remix: null,
    };
  });
}

function visibleSegments({ remix, offset, length }: Clip): VisibleSegment[] {
  const segments: VisibleSegment[] = [];
  let start = -offset;
  for (const [from, to] of remix!.segments) {
    const first = Math.max(0, start);
    const end = Math.min(length, start + to - from);
    if (end > first) segments.push({ start: first, offset: from + first - start, length: end - first });
    start += to - from;
  }
  return segments;
}

/** Extends an envelope at its start by the length of a crossfade, with its first value. */
function extendToStart(points: Envelope, frames: number): Envelope {
  if (frames === 0 || points.length === 0) return points;
  return [{ t: 0, v: points[0].v }, ...shiftEnvelope(points, frames)];
}
