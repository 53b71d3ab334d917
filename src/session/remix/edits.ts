import { newId } from '../../core/documents/new-id';
import { replaceClips } from '../edits/clips';
import { cropEnvelope, normalizeEnvelope } from '../edits/envelopes';
import { shortenFade } from '../edits/trim';
import { shiftEnvelope } from '../graph/levels';
import type { Clip, ClipFade, ClipRemix, Envelope, SessionState, TrackLevel } from '../records';
import { type RemixPlan, segmentsLength } from './plan';
import { isRemixed, type RemixSettings, remixSpan } from './settings';

/** The clip with its music put together anew. A remix takes the place of a stretch. */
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

/** Gives clips back what they played before they were remixed. */
export function unremixClips(state: SessionState, ids: Iterable<string>): SessionState {
  return replaceClips(state, ids, withoutRemix);
}

/** The clip with its own music. One that is not remixed has it already. */
export function withoutRemix(clip: Clip): Clip {
  if (!clip.remix) return clip;
  const { sourceId, loop = clip.loop } = clip.remix;
  const { offset, length } = musicBehind(clip, clip.remix);
  return withLength({ ...clip, sourceId, offset, loop, remix: null }, length);
}

/**
 * What a clip plays without its remix. Where it was cut off, it goes on beginning with the same music and ending no
 * later: each half of a remix would be the whole song otherwise, one over the other.
 */
function musicBehind(clip: Clip, { offset, length, segments }: ClipRemix): Pick<Clip, 'offset' | 'length'> {
  const [piece] = clip.offset > 0 ? visiblePieces(clip) : [];
  const begin = piece ? piece.offset : offset;
  const ends = [offset + length, ...segments.map(([, to]) => to)];
  const rest = ends.find((end) => end > begin)! - begin;
  const isCut = clip.offset + clip.length < segmentsLength(segments);
  return { offset: begin, length: isCut ? Math.min(rest, clip.length) : rest };
}

/** The clip with another length, and its fades and envelopes within that. */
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

/** Puts a clip for each passage in the place of remixed clips, and says which those are. */
export function splitRemixedClips(
  state: SessionState,
  ids: Iterable<string>,
  sourceLength: (sourceId: string) => number,
): { state: SessionState; made: string[] } {
  const made: string[] = [];
  const split = replaceClips(state, ids, (clip) => {
    if (!isRemixed(clip)) return clip;
    const pieces = splitRemixedClip(clip, sourceLength(clip.remix!.sourceId) || Number.POSITIVE_INFINITY);
    made.push(...pieces.map(({ id }) => id));
    return pieces;
  });
  return { state: split, made };
}

/** A passage, as far as the clip shows it. */
interface Piece {
  /** From the clip's beginning. */
  readonly start: number;
  readonly offset: number;
  readonly length: number;
}

/** Neighbours overlap by a crossfade, so that the clips sound as the remix did. */
export function splitRemixedClip(clip: Clip, sourceLength = Number.POSITIVE_INFINITY): Clip[] {
  const { sourceId, xfade } = clip.remix!;
  const reach = Math.floor(xfade / 2);
  const pieces = visiblePieces(clip);
  return pieces.map(({ start, offset, length }, k) => {
    const isFirst = k === 0;
    const isLast = k === pieces.length - 1;
    const lead = isFirst ? 0 : Math.min(reach, offset);
    const tail = isLast ? 0 : Math.max(0, Math.min(reach, sourceLength - offset - length));
    const whole = length + lead + tail;
    const crossfade: ClipFade = { length: 0, curve: 0.5, xf: true };
    const cut = (points: Envelope, level: TrackLevel) =>
      extendToStart(cropEnvelope(points, level, start, length), lead);
    return {
      ...clip,
      id: isFirst ? clip.id : newId('c'),
      name: `${clip.name} ${k + 1}`,
      sourceId,
      start: clip.start + start - lead,
      offset: offset - lead,
      length: whole,
      fadeIn: isFirst ? shortenFade(clip.fadeIn, whole) : crossfade,
      fadeOut: isLast ? shortenFade(clip.fadeOut, whole) : crossfade,
      volumeEnv: cut(clip.volumeEnv, 'volume'),
      panEnv: cut(clip.panEnv, 'pan'),
      stretch: null,
      remix: null,
    };
  });
}

function visiblePieces({ remix, offset, length }: Clip): Piece[] {
  const pieces: Piece[] = [];
  let start = -offset;
  for (const [from, to] of remix!.segments) {
    const first = Math.max(0, start);
    const end = Math.min(length, start + to - from);
    if (end > first) pieces.push({ start: first, offset: from + first - start, length: end - first });
    start += to - from;
  }
  return pieces;
}

/** Leaves room for a crossfade before an envelope, at the level that it begins with. */
function extendToStart(points: Envelope, lead: number): Envelope {
  if (lead === 0 || points.length === 0) return points;
  return [{ t: 0, v: points[0].v }, ...shiftEnvelope(points, lead)];
}
