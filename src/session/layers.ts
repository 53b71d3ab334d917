import { type FrameSpan, gapsBetween } from '../core/frame-spans';
import { Kept } from '../core/kept';
import type { Ramp } from '../engine/mix/graph';
import { coveredClips } from './covered-clips';
import type { Overlap } from './edits/overlaps';
import { clipEnd, clipStackOrder, clipsOnTrack } from './queries';
import { type Clip, type ClipEdge, fadeFields, type SessionState, type Slope } from './records';
import {
  depthAt,
  edges,
  frameAt,
  frameBehind,
  isOver,
  isSameSlope,
  opposite,
  ownSlope,
  spanBetween,
  wholeEdge,
} from './slopes';

/*
 * How overlapping clips of a track sound. Clips are stacked from the lowest up, and each one hides those below it.
 * Where a lower clip is audible right before an upper one starts, and ends within it, the two crossfade; likewise at
 * the upper clip's end. A clip that lies entirely under another one is silent during these crossfades, too.
 *
 * Splitting and trimming make new edges, for which these rules would give other fades. Clips therefore keep the fades
 * that were audible before, until the rules give a different result at that edge.
 *
 * There are four kinds of fades: a `ClipFade` is set at an edge, a `Slope` is what is audible there, a `Ramp` is how
 * a lower clip fades for an upper one, and a `Handover` (graph/handovers.ts) is a crossfade of 2 ms that only
 * prevents a click.
 *
 * Playback, drawing, menus and cuts all use this file.
 */

/** A clip in the stack of its track. */
export interface Layer {
  readonly clip: Clip;
  /** The overlapping clips below it, and those above that are stacked already. */
  readonly below: Layer[];
  readonly above: Layer[];
  /** The audible fade at each edge. Null: none, or the one that a clip above gives it. */
  readonly slopes: Record<ClipEdge, Slope | null>;
  /** The same by the rules alone, without what a cut has kept. */
  readonly ruled: Record<ClipEdge, Slope | null>;
  /** Where it hides the clips below, and where these fade for it. */
  hides: FrameSpan;
  ramps: readonly Ramp[];
  /** Where it is silent and hides nothing, since it lies entirely under a clip that fades there. */
  readonly gone: FrameSpan[];
}

export interface Stack {
  /** By clip id. Clips that are muted or entirely covered have none. */
  readonly layers: ReadonlyMap<string, Layer>;
  readonly crossfades: readonly Overlap[];
}

const stacks = new Kept<readonly Clip[], Stack>();

/** The stack of a track. Computed once for each list of clips. */
export function stackOf(state: SessionState, trackId: string): Stack {
  const clips = clipsOnTrack(state, trackId);
  return stacks.get(clips, [state.autoCrossfade], () => layClips(clips, state));
}

function layClips(clips: readonly Clip[], state: SessionState): Stack {
  const layers = findLayers(clips);
  const crossfades: Overlap[] = [];
  for (const layer of layers) {
    for (const edge of edges) {
      layer.ruled[edge] = fadeOver(layer, edge, state) ?? ownSlope(layer.clip, edge);
      layer.slopes[edge] = afterCuts(layer, edge);
    }
    for (const edge of edges) {
      for (const lower of passingInto(layer, edge)) {
        crossfades.push(crossfadeOf(layer, edge, lower));
        dropOwnFade(lower, opposite[edge]);
      }
    }
    turnInTheMiddle(layer);
    cover(layer);
  }
  crossfades.sort((a, b) => a.start - b.start || a.end - b.end);
  return { layers: new Map(layers.map((layer) => [layer.clip.id, layer])), crossfades };
}

/** The clips that can be heard, from the lowest up, each with the overlapping ones below it. */
function findLayers(clips: readonly Clip[]): Layer[] {
  const order = clipStackOrder({ clips });
  const unmuted = clips.filter(({ mute }) => !mute);
  const covered = coveredClips(unmuted, order);
  const layers = unmuted
    .filter((clip) => !covered.has(clip))
    .sort((a, b) => a.start - b.start)
    .map(
      (clip): Layer => ({
        clip,
        below: [],
        above: [],
        slopes: { in: null, out: null },
        ruled: { in: null, out: null },
        hides: [clip.start, clipEnd(clip)],
        ramps: [],
        gone: [],
      }),
    );
  const rankOf = ({ clip }: Layer) => order.get(clip.id)!;
  for (const [index, layer] of layers.entries()) {
    for (let i = index + 1; i < layers.length && layers[i].clip.start < clipEnd(layer.clip); i++) {
      if (rankOf(layer) < rankOf(layers[i])) layers[i].below.push(layer);
      else layer.below.push(layers[i]);
    }
  }
  return layers.sort((a, b) => rankOf(a) - rankOf(b));
}

/**
 * The crossfade at an edge. It is as long as the overlap with the lower clip that is audible there and reaches
 * furthest in.
 */
function fadeOver({ clip, below }: Layer, edge: ClipEdge, state: SessionState): Slope | null {
  const reachOf = (lower: Layer) => depthAt(clip, edge, frameAt(lower.clip, opposite[edge]));
  const met = below
    .filter((lower) => reachOf(lower) < clip.length)
    .sort((a, b) => reachOf(b) - reachOf(a))
    .find(
      (lower) =>
        crossfadeAllowed(state, pairAt(edge, clip, lower.clip)) &&
        isHeardAt(lower, frameBehind(clip, edge, -1)),
    );
  if (!met) return null;
  const { out, into } = pairAt(edge, clip, met.clip);
  const { curve } = into.fadeIn;
  const curves = { in: curve, out: into.crossfade === 'symmetric' ? curve : out.fadeOut.curve };
  return { from: 0, to: reachOf(met), curve: curves[edge], over: curves[opposite[edge]] };
}

/** Two clips that meet at an edge of the upper one: the one that fades out, and the one that fades in. */
interface Pair {
  readonly out: Clip;
  readonly into: Clip;
}

function pairAt(edge: ClipEdge, upper: Clip, lower: Clip): Pair {
  return edge === 'in' ? { out: lower, into: upper } : { out: upper, into: lower };
}

/** Whether two clips crossfade: as their edges are set, or else as the session is. */
function crossfadeAllowed({ autoCrossfade }: SessionState, { out, into }: Pair): boolean {
  const [left, right] = [out.fadeOut.xf, into.fadeIn.xf];
  return left !== false && right !== false && (left || right || autoCrossfade);
}

/**
 * A fade that a cut has kept applies while the rules give the same as they did then, and there is sound below to
 * crossfade with.
 */
function afterCuts(layer: Layer, edge: ClipEdge): Slope | null {
  const { clip, below, ruled } = layer;
  const { kept } = clip[fadeFields[edge]];
  if (!kept || !isSameSlope(kept.instead, ruled[edge])) return ruled[edge];
  if (!isOver(kept.heard)) return kept.heard;
  const sound = below.filter((lower) => !liesWithin(lower, layer)).map(({ hides }) => hides);
  const silence = gapsBetween(sound, spanBetween(clip, edge, 0, Math.min(kept.heard.to, clip.length)));
  return silence.length > 0 ? ruled[edge] : kept.heard;
}

/** The lower clips that are audible in the fade at an edge, and end within it. */
function passingInto({ clip, below, slopes }: Layer, edge: ClipEdge): Layer[] {
  const slope = slopes[edge];
  if (!isOver(slope)) return [];
  return below.filter((lower) => {
    const last = depthAt(clip, edge, frameAt(lower.clip, opposite[edge]));
    if (last <= slope.from || last > slope.to) return false;
    const first = depthAt(clip, edge, frameAt(lower.clip, edge));
    return isHeardAt(lower, frameBehind(clip, edge, Math.max(slope.from, first)));
  });
}

function crossfadeOf({ clip, slopes }: Layer, edge: ClipEdge, lower: Layer): Overlap {
  const { from, to } = slopes[edge]!;
  const { out, into } = pairAt(edge, clip, lower.clip);
  const [start, end] = spanBetween(clip, edge, from, to);
  return { trackId: clip.trackId, out: out.id, in: into.id, start, end };
}

/** In a crossfade, the fade that was set for the lower clip does not apply, unless a cut has kept it. */
function dropOwnFade({ slopes, ruled }: Layer, edge: ClipEdge): void {
  if (slopes[edge] === ruled[edge] && !isOver(slopes[edge])) slopes[edge] = null;
}

/** Where the two crossfades of a short clip would overlap, they meet halfway. */
function turnInTheMiddle({ clip, slopes }: Layer): void {
  const { in: coming, out: going } = slopes;
  if (!isOver(coming) || !isOver(going)) return;
  const excess = coming.to + going.to - clip.length;
  if (excess <= 0) return;
  slopes.in = { ...coming, to: coming.to - Math.floor(excess / 2) };
  slopes.out = { ...going, to: going.to - Math.ceil(excess / 2) };
}

/** Hides and fades the clips below a layer. */
function cover(layer: Layer): void {
  const { clip, slopes, below } = layer;
  const hidden = { in: clip.start, out: clipEnd(clip) };
  const ramps: Ramp[] = [];
  for (const edge of edges) {
    const slope = slopes[edge];
    if (!isOver(slope)) continue;
    const [silent, full] = [frameAt(clip, edge, slope.to), frameAt(clip, edge, slope.from)];
    const [start, end] = spanBetween(clip, edge, Math.max(0, slope.from), Math.min(clip.length, slope.to));
    ramps.push({ start, end, silent, full, curve: slope.over });
    hidden[edge] = silent;
  }
  layer.ramps = ramps;
  layer.hides = [hidden.in, hidden.out];
  for (const lower of below) {
    lower.above.push(layer);
    if (liesWithin(lower, layer)) lower.gone.push(...ramps.map(({ start, end }): FrameSpan => [start, end]));
  }
}

/** Whether a clip lies entirely under another one, or did before they were cut. */
function liesWithin(lower: Layer, { clip, slopes }: Layer): boolean {
  return edges.every((edge) => {
    const slope = slopes[edge];
    const outermost = isOver(slope) ? frameAt(clip, edge, slope.from) : wholeEdge(clip, edge);
    const [first, last] = [outermost, wholeEdge(lower.clip, edge)];
    return edge === 'in' ? first <= last : first >= last;
  });
}

/** Whether a frame lies in the `heardSpans`. Builds no list, since hundreds of takes may be stacked there. */
function isHeardAt({ clip, gone, above }: Layer, frame: number): boolean {
  const holds = (span: FrameSpan) => span[0] <= frame && span[1] > frame;
  const isHidden = () => above.some((layer) => holds(layer.hides) && !layer.gone.some(holds));
  return holds([clip.start, clipEnd(clip)]) && !gone.some(holds) && !isHidden();
}

/** Where a clip is audible. */
export function heardSpans({ clip, gone, above }: Layer): FrameSpan[] {
  const hidden = above.flatMap((layer) => gapsBetween(layer.gone, layer.hides));
  return gapsBetween([...gone, ...hidden], [clip.start, clipEnd(clip)]);
}

/** How a clip fades for those above it. */
export function rampsOver({ clip, above }: Layer): Ramp[] {
  const within = ({ start, end }: Ramp): FrameSpan => [
    Math.max(start, clip.start),
    Math.min(end, clipEnd(clip)),
  ];
  return above.flatMap(({ ramps, gone }) =>
    ramps.flatMap((ramp) => gapsBetween(gone, within(ramp)).map(([start, end]) => ({ ...ramp, start, end }))),
  );
}
