import type { FrameSpan } from '../../effects/silence';
import { activeCrossfades, cutFade } from '../edits/fades';
import { clipEnd, clipStackOrder, clipsOnTrack } from '../queries';
import type { Clip, ClipFade, SessionState } from '../records';

/** What of a clip is heard, and how it fades there. */
export interface ClipParts {
  readonly parts: readonly FrameSpan[];
  readonly fadeIn: ClipFade;
  readonly fadeOut: ClipFade;
}

const known = new WeakMap<
  readonly Clip[],
  { autoCrossfade: boolean; parts: ReadonlyMap<string, ClipParts> }
>();

/**
 * Where the clips of a track are heard: higher ones hide lower ones, and where two crossfade, neither hides the other.
 * Muted clips hide nothing and have no entry. What is drawn goes by the same, so that one sees what one hears. Made
 * once for each list of clips.
 */
export function clipRenderParts(state: SessionState, trackId: string): ReadonlyMap<string, ClipParts> {
  const { autoCrossfade } = state;
  const clips = clipsOnTrack(state, trackId);
  let entry = known.get(clips);
  if (entry?.autoCrossfade !== autoCrossfade) {
    known.set(clips, (entry = { autoCrossfade, parts: makeParts({ ...state, clips }) }));
  }
  return entry!.parts;
}

function makeParts(state: SessionState): Map<string, ClipParts> {
  const clips = state.clips.filter(({ mute }) => !mute);
  const byId = new Map(clips.map((clip) => [clip.id, clip]));
  const fadesIn = new Map<string, ClipFade>();
  const fadesOut = new Map<string, ClipFade>();
  /** The span that a pair shares without either hiding the other. */
  const shared = new Map<string, FrameSpan>();
  for (const { out, in: into, start, end } of activeCrossfades(state)) {
    const [leaving, coming] = [byId.get(out)!, byId.get(into)!];
    const whole = { length: end - start, cut: [0, 0] } as const;
    const { curve } = coming.crossfade === 'symmetric' ? coming.fadeIn : leaving.fadeOut;
    fadesIn.set(into, cutFade({ ...coming.fadeIn, ...whole }, coming.start - start, coming.length));
    fadesOut.set(
      out,
      cutFade({ ...leaving.fadeOut, ...whole, curve }, end - clipEnd(leaving), leaving.length),
    );
    shared.set(pairOf(out, into), [start, end]);
  }
  const order = clipStackOrder(state);
  const byStart = clips.toSorted((a, b) => a.start - b.start);
  /** Where higher clips hide each one. */
  const cuts = new Map(clips.map(({ id }): [string, FrameSpan[]] => [id, []]));
  let sounding: Clip[] = [];
  for (const clip of byStart) {
    sounding = sounding.filter((other) => clipEnd(other) > clip.start);
    for (const other of sounding) {
      const [lower, upper] = order.get(other.id)! < order.get(clip.id)! ? [other, clip] : [clip, other];
      const common = shared.get(pairOf(other.id, clip.id)) ?? shared.get(pairOf(clip.id, other.id));
      const hidden = subtractIntervals(upper.start, clipEnd(upper), common ? [common] : []);
      cuts.get(lower.id)!.push(...hidden);
    }
    sounding.push(clip);
  }
  return new Map(
    byStart.map((clip) => [
      clip.id,
      {
        parts: subtractIntervals(clip.start, clipEnd(clip), cuts.get(clip.id)!),
        fadeIn: fadesIn.get(clip.id) ?? clip.fadeIn,
        fadeOut: fadesOut.get(clip.id) ?? clip.fadeOut,
      },
    ]),
  );
}

function pairOf(out: string, into: string): string {
  return `${out} ${into}`;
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
  clip: Clip,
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
