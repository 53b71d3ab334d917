import { activeCrossfades } from '../edits/fades';
import { clipEnd, clipStackOrder, clipsOnTrack } from '../queries';
import type { Clip, ClipFade, SessionState } from '../records';

export type FrameSpan = readonly [start: number, end: number];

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
    const length = end - start;
    const { curve } = coming.fadeIn;
    fadesIn.set(into, { length, curve });
    fadesOut.set(out, { length, curve: coming.crossfade === 'symmetric' ? curve : leaving.fadeOut.curve });
    shared.set(pairOf(out, into), [start, end]);
  }
  const order = clipStackOrder(state);
  const byStart = clips.toSorted((a, b) => a.start - b.start);
  const longest = clips.reduce((most, { length }) => Math.max(most, length), 0);
  const cuts = (clip: Clip, index: number): FrameSpan[] => {
    const found: FrameSpan[] = [];
    const consider = (other: Clip) => {
      if (clipEnd(other) <= clip.start || order.get(other.id)! < order.get(clip.id)!) return;
      const span: FrameSpan = [other.start, clipEnd(other)];
      const common = shared.get(pairOf(clip.id, other.id)) ?? shared.get(pairOf(other.id, clip.id));
      found.push(...(common ? subtractIntervals(...span, [common]) : [span]));
    };
    for (let i = index - 1; i >= 0 && byStart[i].start > clip.start - longest; i--) consider(byStart[i]);
    for (let i = index + 1; i < byStart.length && byStart[i].start < clipEnd(clip); i++) consider(byStart[i]);
    return found;
  };
  return new Map(
    byStart.map((clip, index) => [
      clip.id,
      {
        parts: subtractIntervals(clip.start, clipEnd(clip), cuts(clip, index)),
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
export function subtractIntervals(start: number, end: number, cuts: readonly FrameSpan[]): FrameSpan[] {
  let pieces: FrameSpan[] = start < end ? [[start, end]] : [];
  for (const [from, to] of cuts) {
    pieces = pieces.flatMap((piece): FrameSpan[] => {
      const [first, last] = piece;
      if (to <= first || from >= last) return [piece];
      const left: FrameSpan[] = from > first ? [[first, from]] : [];
      return to < last ? [...left, [to, last]] : left;
    });
  }
  return pieces;
}

/** One run through the source. */
export interface LoopPiece {
  readonly start: number;
  /** In the source. */
  readonly offset: number;
  readonly length: number;
}

/** What of the source plays in a part of a clip: again and again when it loops, else only as far as it goes. */
export function loopPieces(clip: Clip, start: number, end: number, sourceLength: number): LoopPiece[] {
  const from = clip.offset + (start - clip.start);
  if (!clip.loop || sourceLength <= 0) {
    const length = Math.min(end - start, sourceLength - from);
    return length > 0 ? [{ start, offset: from, length }] : [];
  }
  const pieces: LoopPiece[] = [];
  for (let frame = start; frame < end; ) {
    const offset = (clip.offset + (frame - clip.start)) % sourceLength;
    const length = Math.min(end - frame, sourceLength - offset);
    pieces.push({ start: frame, offset, length });
    frame += length;
  }
  return pieces;
}
