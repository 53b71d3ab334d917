import { Kept } from '../../core/kept';
import type { FrameSpan } from '../../effects/silence';
import { cutFade } from '../edits/fades';
import { keptAs } from '../edits/kept-overlaps';
import { crossfadesOnTrack, doCrossfade, type Overlap } from '../edits/overlaps';
import { clipEnd, clipStackOrder, clipsOnTrack } from '../queries';
import type { Clip, ClipFade, SessionState } from '../records';
import { coveredClips } from './covered-clips';

/** What of a clip is heard, and how it fades there. */
export interface ClipParts {
  readonly parts: readonly FrameSpan[];
  readonly fadeIn: ClipFade;
  readonly fadeOut: ClipFade;
}

const known = new Kept<readonly Clip[], ReadonlyMap<string, ClipParts>>();

/**
 * Where the clips of a track are heard: higher ones hide lower ones, and where two crossfade, neither hides the other.
 * Muted clips hide nothing and have no entry. What is drawn goes by the same, so that one sees what one hears. Made
 * once for each list of clips.
 */
export function clipRenderParts(state: SessionState, trackId: string): ReadonlyMap<string, ClipParts> {
  const clips = clipsOnTrack(state, trackId);
  return known.get(clips, [state.autoCrossfade], () =>
    makeParts(clips, state, crossfadesOnTrack(state, trackId)),
  );
}

function makeParts(
  all: readonly Clip[],
  state: SessionState,
  crossfades: readonly Overlap[],
): Map<string, ClipParts> {
  const clips = all.filter(({ mute }) => !mute);
  const byId = new Map(clips.map((clip) => [clip.id, clip]));
  /** The last crossfade at each edge. */
  const before = new Map<string, Overlap>();
  const behind = new Map<string, Overlap>();
  for (const overlap of crossfades) {
    const span = [overlap.start, overlap.end] as const;
    if (keptAs(byId.get(overlap.in)!, 'in', span) !== 'both') before.set(overlap.in, overlap);
    if (keptAs(byId.get(overlap.out)!, 'out', span) !== 'both') behind.set(overlap.out, overlap);
  }
  const fadeIn = (clip: Clip): ClipFade => {
    const overlap = before.get(clip.id);
    if (!overlap) return clip.fadeIn;
    const whole = { length: overlap.end - overlap.start, curve: clip.fadeIn.curve };
    return cutFade(whole, clip.start - overlap.start, clip.length);
  };
  const fadeOut = (clip: Clip): ClipFade => {
    const overlap = behind.get(clip.id);
    if (!overlap) return clip.fadeOut;
    const coming = byId.get(overlap.in)!;
    const { curve } = coming.crossfade === 'symmetric' ? coming.fadeIn : clip.fadeOut;
    return cutFade({ length: overlap.end - overlap.start, curve }, overlap.end - clipEnd(clip), clip.length);
  };
  const parts = uncoveredParts(clips, clipStackOrder({ clips: all }), (clip, other) =>
    doCrossfade(state, clip, other),
  );
  return new Map(
    clips.map((clip) => [
      clip.id,
      { parts: parts.get(clip.id)!, fadeIn: fadeIn(clip), fadeOut: fadeOut(clip) },
    ]),
  );
}

/**
 * What higher clips leave of each clip of a track, by its id. Of two that are to stay as they are together, `spares` is true:
 * neither hides the other then.
 */
export function uncoveredParts(
  clips: readonly Clip[],
  order: ReadonlyMap<string, number>,
  spares: (clip: Clip, other: Clip) => boolean = () => false,
): Map<string, readonly FrameSpan[]> {
  const covered = coveredClips(clips, order);
  const byStart = clips.toSorted((a, b) => a.start - b.start || a.length - b.length);
  const ranks = byStart.map(({ id }) => order.get(id)!);
  let last = 0;
  /** Up to where the clips reach that start no later than each one. */
  const reach = byStart.map((clip) => (last = Math.max(last, clipEnd(clip))));
  const partsOf = (clip: Clip, index: number) => {
    const cuts: FrameSpan[] = [];
    const end = clipEnd(clip);
    let at = index;
    while (at > 0 && reach[at - 1] > clip.start) at--;
    for (; at < byStart.length && byStart[at].start < end; at++) {
      const other = byStart[at];
      const otherEnd = clipEnd(other);
      if (ranks[at] <= ranks[index] || otherEnd <= clip.start) continue;
      if (!spares(clip, other)) cuts.push([other.start, otherEnd]);
    }
    return subtractIntervals(clip.start, end, cuts);
  };
  return new Map(byStart.map((clip, index) => [clip.id, covered.has(clip) ? [] : partsOf(clip, index)]));
}

/** What the cuts leave of a span. */
function subtractIntervals(start: number, end: number, cuts: readonly FrameSpan[]): FrameSpan[] {
  const pieces: FrameSpan[] = [];
  let from = start;
  for (const [first, last] of cuts.toSorted((a, b) => a[0] - b[0])) {
    if (first >= end) break;
    if (first > from) pieces.push([from, first]);
    from = Math.max(from, last);
  }
  if (from < end) pieces.push([from, end]);
  return pieces;
}

/** One run through the source. */
export interface LoopPiece {
  readonly start: number;
  /** In the source. */
  readonly offset: number;
  readonly length: number;
}

/** More passes of a source than this are no loop that anyone hears as such. Its samples would fill the memory. */
const mostPasses = 100_000;

/** What of the source plays in a part of a clip: again and again when it loops, else only as far as it goes. */
export function loopPieces(
  clip: Pick<Clip, 'start' | 'offset' | 'loop'>,
  start: number,
  end: number,
  sourceLength: number,
  most = mostPasses,
): LoopPiece[] {
  const from = clip.offset + (start - clip.start);
  if (!clip.loop || sourceLength <= 0) {
    const length = Math.min(end - start, sourceLength - from);
    return length > 0 ? [{ start, offset: from, length }] : [];
  }
  const pieces: LoopPiece[] = [];
  for (let frame = start; frame < end && pieces.length < most; ) {
    const offset = (clip.offset + (frame - clip.start)) % sourceLength;
    const length = Math.min(end - frame, sourceLength - offset);
    pieces.push({ start: frame, offset, length });
    frame += length;
  }
  return pieces;
}
