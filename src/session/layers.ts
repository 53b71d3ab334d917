import { type FrameSpan, gapsBetween } from '../core/frame-spans';
import { lowerBound } from '../core/lower-bound';
import { WeakMemo } from '../core/weak-memo';
import type { OverlapFade } from '../engine/mix/graph';
import {
  depthAt,
  edges,
  frameAt,
  isCrossfade,
  isSameFade,
  opposite,
  ownFade,
  spanBetween,
  uncutEdge,
} from './clip-edges';
import type { Overlap } from './edits/overlaps';
import { clipEnd, clipsOnTrack } from './queries';
import { type Clip, type ClipEdge, type EdgeFade, fadeFields, type SessionState } from './records';

/*
 * The audible parts of overlapping clips. Each frame of a track plays the topmost unmuted clip there. Where one visible
 * clip follows another, they crossfade over their overlap. If one of them contains the other, the upper one just covers
 * the lower one. Everything else that is covered is silent.
 *
 * Pieces of a split clip overlap others as the whole clip did. Where time is deleted from a crossfade, the rest keeps
 * its fades (`ClipFade.kept`) until something else changes there.
 *
 * Playback, the lanes, the menus and the edits all use this.
 */

/** The audible parts of a clip and its fades. */
export interface Layer {
  readonly parts: readonly FrameSpan[];
  /** Null: no fade, or one of `overlapFades`. */
  readonly fades: Readonly<Record<ClipEdge, EdgeFade | null>>;
  /** The fades without `ClipFade.kept`. */
  readonly computedFades: Readonly<Record<ClipEdge, EdgeFade | null>>;
  /** The other side of crossfades with higher clips. */
  readonly overlapFades: readonly OverlapFade[];
}

export interface Stack {
  /** By clip id. Inaudible clips have none. */
  readonly layers: ReadonlyMap<string, Layer>;
  readonly crossfades: readonly Overlap[];
}

/** A clip, or the adjacent pieces of a split one. They overlap others as the whole clip did. */
interface Run {
  readonly start: number;
  length: number;
  readonly pieces: Clip[];
  /** The position in the stacking order, from the bottom. */
  readonly rank: number;
  /** The span of the run and of the pieces beside it that are separated from it only by deleted time. */
  readonly uncutSpan: [start: number, end: number];
  parts: FrameSpan[];
  readonly fades: Record<ClipEdge, EdgeFade | null>;
  readonly computedFades: Record<ClipEdge, EdgeFade | null>;
  /** The lower run that it crossfades with at each edge. */
  readonly below: Record<ClipEdge, Run | null>;
  readonly overlapFades: OverlapFade[];
}

const stacks = new WeakMemo<readonly Clip[], Stack>();

/** The layers of a track. Cached for each list of clips. */
export function stackOf(state: SessionState, trackId: string): Stack {
  const clips = clipsOnTrack(state, trackId);
  return stacks.get(clips, [state.autoCrossfade], () => computeStack(clips, state));
}

function computeStack(clips: readonly Clip[], state: SessionState): Stack {
  const runs = findRuns(clips);
  for (const [left, right] of findVisible(runs)) crossfade(left, right, state);
  for (const run of runs) for (const edge of edges) applyKept(run, edge, runs);
  const layers = new Map<string, Layer>();
  const crossfades: Overlap[] = [];
  // From the top, since a run is audible below the fades of higher ones.
  for (const run of runs.reverse()) {
    if (run.parts.length === 0) continue;
    run.parts = joinSpans(run.parts, [run.start, clipEnd(run)]);
    limitCrossfades(run);
    for (const edge of edges) {
      const lower = run.below[edge];
      if (!lower) continue;
      extendBelow(run, edge, lower);
      crossfades.push(...(edge === 'in' ? findPairs(lower, run) : findPairs(run, lower)));
    }
    for (const [clip, layer] of layersOf(run)) layers.set(clip.id, layer);
  }
  crossfades.sort((a, b) => a.start - b.start || a.end - b.end);
  return { layers, crossfades };
}

/** The runs of unmuted clips in their stacking order, from the bottom. */
export function findRuns(clips: readonly Clip[]): Run[] {
  const runs: Run[] = [];
  for (const clip of clips.filter(({ mute }) => !mute).sort((a, b) => a.z - b.z)) {
    const last = runs.at(-1);
    const isCut = last !== undefined && isCutBetween(last.pieces.at(-1)!, clip);
    const uncutSpan: Run['uncutSpan'] = isCut ? last.uncutSpan : [clip.start, 0];
    uncutSpan[1] = clipEnd(clip);
    if (isCut && isSplitBetween(last.pieces.at(-1)!, clip)) {
      last.pieces.push(clip);
      last.length += clip.length;
      last.fades.out = last.computedFades.out = ownFade(clip, 'out');
      continue;
    }
    const edgeFades = { in: ownFade(clip, 'in'), out: ownFade(clip, 'out') };
    runs.push({
      start: clip.start,
      length: clip.length,
      pieces: [clip],
      rank: runs.length,
      uncutSpan,
      parts: [],
      fades: edgeFades,
      computedFades: { ...edgeFades },
      below: { in: null, out: null },
      overlapFades: [],
    });
  }
  return runs;
}

/** Whether two clips are adjacent pieces of one, with or without deleted time between them. */
function isCutBetween(left: Clip, right: Clip): boolean {
  const areCut = !!left.fadeOut.beyond && !!right.fadeIn.beyond;
  return areCut && left.sourceId === right.sourceId && clipEnd(left) === right.start;
}

/** Whether no time was deleted between adjacent pieces. Their outer edges can have been trimmed since the split. */
function isSplitBetween(left: Clip, right: Clip): boolean {
  const continues = left.offset + left.length === right.offset;
  return continues || edges.some((edge) => uncutEdge(left, edge) === uncutEdge(right, edge));
}

/** Finds the parts of each run that no other one covers. Returns the runs that are visible side by side. */
function findVisible(runs: readonly Run[]): [left: Run, right: Run][] {
  const boundsOf = (run: Run) => [run.start, clipEnd(run)].map((frame) => ({ frame, rank: run.rank }));
  const bounds = runs.flatMap(boundsOf).sort((a, b) => a.frame - b.frame);
  const neighbours: [Run, Run][] = [];
  /** The ranks of the runs at the current frame. */
  const ranks: number[] = [];
  let left: Run | null = null;
  for (let i = 1; i < bounds.length; i++) {
    const { frame, rank } = bounds[i - 1];
    const at = lowerBound(ranks, rank);
    if (ranks[at] === rank) ranks.splice(at, 1);
    else ranks.splice(at, 0, rank);
    if (bounds[i].frame === frame) continue;
    const topmost: Run | null = ranks.length > 0 ? runs[ranks.at(-1)!] : null;
    topmost?.parts.push([frame, bounds[i].frame]);
    if (left && topmost && left !== topmost) neighbours.push([left, topmost]);
    left = topmost;
  }
  return neighbours;
}

/** Crossfades two runs over their overlap, unless one contains the other or `ClipFade.xf` forbids it. */
function crossfade(left: Run, right: Run, { autoCrossfade }: SessionState): void {
  const length = clipEnd(left) - right.start;
  if (length <= 0 || right.uncutSpan[0] <= left.start || left.uncutSpan[1] >= clipEnd(right)) return;
  const [out, into] = [left.pieces.at(-1)!, right.pieces[0]];
  const choices = [out.fadeOut.xf, into.fadeIn.xf];
  if (choices.includes(false) || !(choices.includes(true) || autoCrossfade)) return;
  const { curve } = into.fadeIn;
  const curves = { in: curve, out: into.crossfade === 'symmetric' ? curve : out.fadeOut.curve };
  const edge = left.rank > right.rank ? 'out' : 'in';
  const [upper, lower] = edge === 'out' ? [left, right] : [right, left];
  upper.below[edge] = lower;
  upper.computedFades[edge] = { from: 0, to: length, curve: curves[edge], over: curves[opposite[edge]] };
  upper.fades[edge] = upper.computedFades[edge];
}

/** Applies the fade that an edge has kept, unless the computed one has changed since. */
function applyKept(run: Run, edge: ClipEdge, runs: readonly Run[]): void {
  const { kept } = run.pieces.at(edge === 'in' ? 0 : -1)![fadeFields[edge]];
  if (!kept || !isSameFade(kept.instead, run.computedFades[edge])) return;
  const { heard } = kept;
  const lower = isCrossfade(heard) ? findLower(run, edge, heard, runs) : null;
  if (isCrossfade(heard) && !lower) return;
  run.below[edge] = lower;
  run.fades[edge] = heard;
}

/**
 * The topmost lower run that begins before a fade and lasts throughout it. At the end of a clip, the same with start
 * and end exchanged.
 */
function findLower(run: Run, edge: ClipEdge, { from, to }: EdgeFade, runs: readonly Run[]): Run | null {
  const [start, end] = spanBetween(run, edge, 0, Math.min(run.length, to));
  const underlies = (lower: Run) =>
    lower.start <= start &&
    clipEnd(lower) >= end &&
    depthAt(run, edge, uncutEdge(lower.pieces[0], edge)) < from;
  return runs.slice(0, run.rank).findLast(underlies) ?? null;
}

/** Shortens the crossfades at the edges of a run that is too short for both. */
function limitCrossfades({ length, fades }: Run): void {
  const { in: fadeIn, out: fadeOut } = fades;
  if (!isCrossfade(fadeIn) || !isCrossfade(fadeOut)) return;
  const excess = fadeIn.to + fadeOut.to - length;
  if (excess <= 0) return;
  fades.in = { ...fadeIn, to: fadeIn.to - Math.floor(excess / 2) };
  fades.out = { ...fadeOut, to: fadeOut.to - Math.ceil(excess / 2) };
}

/** Makes the lower run of a crossfade audible below the upper one. */
function extendBelow(run: Run, edge: ClipEdge, lower: Run): void {
  const { from, to, over } = run.fades[edge]!;
  const [silent, full] = [frameAt(run, edge, to), frameAt(run, edge, from)];
  const [start, end] = spanBetween(run, edge, Math.max(0, from), Math.min(run.length, to));
  lower.parts.push(...run.parts.flatMap((part) => overlapOf(part, [start, end])));
  for (const fade of run.overlapFades)
    if (fade.start < end && fade.end > start) lower.overlapFades.push(fade);
  lower.overlapFades.push({ start, end, silent, full, curve: over! });
  // The crossfade replaces the lower run's own fade.
  if (!lower.below[opposite[edge]]) lower.fades[opposite[edge]] = null;
}

/** The pieces of two overlapping runs that overlap each other. */
export function findPairs(left: Run, right: Run): Overlap[] {
  const [start, end] = [right.start, clipEnd(left)];
  const isInside = (clip: Clip) => clip.start < end && clipEnd(clip) > start;
  const entering = right.pieces.filter(isInside);
  const pairs: Overlap[] = [];
  for (const out of left.pieces.filter(isInside)) {
    for (const into of entering) {
      if (out.start >= clipEnd(into) || into.start >= clipEnd(out)) continue;
      pairs.push({ trackId: out.trackId, out: out.id, in: into.id, start, end });
    }
  }
  return pairs;
}

/** Distributes the parts and fades of a run over its pieces. Binary search, since there can be thousands of both. */
function layersOf(run: Run): [Clip, Layer][] {
  const starts = run.parts.map(([start]) => start);
  const ends = run.parts.map(([, end]) => end);
  return run.pieces.map((clip) => {
    const span: FrameSpan = [clip.start, clipEnd(clip)];
    const near = run.parts.slice(lowerBound(ends, span[0] + 1), lowerBound(starts, span[1]));
    const layer = {
      parts: near.flatMap((part) => overlapOf(part, span)),
      fades: { in: fadeOf(clip, 'in', run), out: fadeOf(clip, 'out', run) },
      computedFades: run.computedFades,
      overlapFades: run.overlapFades.flatMap((fade) =>
        overlapOf([fade.start, fade.end], span).map(([start, end]) => ({ ...fade, start, end })),
      ),
    };
    return [clip, layer];
  });
}

/** The fade at an edge of a piece: at a split, the rest of the run's crossfade or a fade of its own. */
function fadeOf(clip: Clip, edge: ClipEdge, run: Run): EdgeFade | null {
  const fade = run.fades[edge];
  const distance = depthAt(run, edge, frameAt(clip, edge));
  const rest =
    fade && fade.to > distance ? { ...fade, from: fade.from - distance, to: fade.to - distance } : null;
  if (distance === 0 || isCrossfade(rest)) return rest;
  const pieceFade = ownFade(clip, edge);
  const hasOwnFade = fade === run.computedFades[edge] && !isCrossfade(fade);
  return hasOwnFade || pieceFade?.from === 0 ? pieceFade : rest;
}

/** Sorts spans within another one and joins those that touch: they are the gaps between their gaps. */
function joinSpans(spans: readonly FrameSpan[], within: FrameSpan): FrameSpan[] {
  return gapsBetween(gapsBetween(spans, within), within);
}

/** An empty list if there is no overlap. */
function overlapOf(one: FrameSpan, other: FrameSpan): FrameSpan[] {
  const [start, end] = [Math.max(one[0], other[0]), Math.min(one[1], other[1])];
  return start < end ? [[start, end]] : [];
}
