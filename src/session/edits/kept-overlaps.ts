import { onceFor } from '../../core/once-for';
import type { FrameSpan } from '../../effects/silence';
import { clipEnd } from '../queries';
import { type Clip, type ClipEdge, type ClipFade, fadeFields, type KeptOverlap } from '../records';

type Fate = KeptOverlap[2];

/** What an edge keeps, quick to look up. Hundreds of takes may lie at one place. */
interface KeptIndex {
  /** Where the edge lies and where it lay in kept overlaps, in frames inwards. */
  readonly edges: readonly number[];
  /** By that, and then by where the other clip's edge lies. */
  readonly fates: ReadonlyMap<number, ReadonlyMap<number, Fate>>;
}

const nothing: KeptIndex = { edges: [0], fates: new Map() };

const indexOf = onceFor((fade: ClipFade): KeptIndex => {
  if (!keepsOverlaps(fade)) return nothing;
  const fates = new Map<number, Map<number, Fate>>();
  for (const [from, to, fate] of keptBy(fade)) fates.set(from, (fates.get(from) ?? new Map()).set(to, fate));
  return { edges: [...new Set([0, ...fates.keys()])], fates };
});

/** Whether an edge goes on with overlaps as they were before a cut. */
export function keepsOverlaps(fade: ClipFade): boolean {
  return fade.kept ? fade.kept.length > 0 : isOld(fade);
}

/** Older sessions keep no overlaps: what is left of a fade stands for a crossfade that was as long. */
function isOld({ cut, kept }: ClipFade): boolean {
  return cut !== undefined && !kept;
}

function keptBy({ length, cut, kept }: ClipFade): readonly KeptOverlap[] {
  return kept ?? (cut ? [[-cut[0], length + cut[1], 'crossfade']] : []);
}

/** What an edge keeps once it lies so many frames further inwards. What covers it, or is covered, does so there, too. */
export function keptBehind(fade: ClipFade, frames: number): readonly KeptOverlap[] {
  const kept = keptBy(fade);
  if (frames === 0) return kept;
  return kept
    .filter(([from, to, fate]) => to > frames && (fate === 'covers' || from <= frames))
    .map(([from, to, fate]) => [fate === 'covers' ? from : from - frames, to - frames, fate]);
}

/** What becomes of an overlap on the timeline, as far as an edge of a clip has kept it. */
export function keptAs(clip: Clip, edge: ClipEdge, span: FrameSpan): Fate | undefined {
  const [from, to] = inwards(clip, edge, span);
  return indexOf(clip[fadeFields[edge]]).fates.get(from)?.get(to);
}

/** Has an edge of a clip keep overlaps on the timeline. */
export function keepOverlaps(clip: Clip, edge: ClipEdge, spans: readonly FrameSpan[], fate: Fate): Clip {
  const field = fadeFields[edge];
  const added = spans.map((span): KeptOverlap => [...inwards(clip, edge, span), fate]);
  // Of two with one span, the last one counts.
  const kept = new Map([...keptBy(clip[field]), ...added].map((one) => [`${one[0]} ${one[1]}`, one]));
  return { ...clip, [field]: { ...clip[field], kept: [...kept.values()] } };
}

/**
 * Where two clips crossfaded before one of them was cut, as long as what is left of them lies in its old place. A piece
 * knows that by what it keeps, a whole clip by lying there.
 */
export function keptCrossfade(out: Clip, into: Clip): FrameSpan | undefined {
  const [left, right] = [indexOf(out.fadeOut), indexOf(into.fadeIn)];
  if (left === nothing && right === nothing) return undefined;
  const [outEnd, intoEnd] = [clipEnd(out), clipEnd(into)];
  let found: FrameSpan | undefined;
  for (const last of left.edges) {
    for (const first of right.edges) {
      const [start, end] = [into.start + first, outEnd - last];
      const ends = left.fates.get(last)?.get(outEnd - start);
      const begins = right.fates.get(first)?.get(end - into.start);
      if (ends === 'covers' || begins === 'covers') continue;
      if (ends && begins) return [start, end];
      if (ends && first === 0 && intoEnd > end && !isOld(into.fadeIn)) found ??= [start, end];
      if (begins && last === 0 && out.start < start && !isOld(out.fadeOut)) found ??= [start, end];
    }
  }
  return found;
}

/** Frames of the timeline as those from an edge of a clip inwards. */
function inwards(clip: Clip, edge: ClipEdge, [start, end]: FrameSpan): FrameSpan {
  return edge === 'in'
    ? [start - clip.start, end - clip.start]
    : [clipEnd(clip) - end, clipEnd(clip) - start];
}
