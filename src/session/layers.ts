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
 * What one hears of clips that overlap. They are laid on each other, the lowest first, and each covers what was heard
 * there. If what was heard at its beginning ends within it, the two crossfade: it fades in over that. The same at its end.
 * What lies wholly under it is not heard in its fades either.
 *
 * A cut makes new edges, which would have other fades by these rules. So clips keep the fades that were heard, until the
 * rules come to something else there.
 *
 * Sound, picture, menus and cuts all go by this file.
 */

/** A clip among those that it overlaps. */
export interface Layer {
  readonly clip: Clip;
  /** The lower clips, and the higher ones that have been laid on it. */
  readonly below: Layer[];
  readonly above: Layer[];
  /** How it comes and goes. Null: all at once, or as a clip above it has it. */
  readonly slopes: Record<ClipEdge, Slope | null>;
  /** How it would if no cut had kept anything. */
  readonly ruled: Record<ClipEdge, Slope | null>;
  /** Where it hides what lies below, and where that fades for it. */
  hides: FrameSpan;
  ramps: readonly Ramp[];
  /** Where it does neither and is not heard, since it lies wholly under a clip that comes or goes there. */
  readonly gone: FrameSpan[];
}

export interface Stack {
  /** By the ids of their clips. Those that are muted, or lie wholly under others, are no layers. */
  readonly layers: ReadonlyMap<string, Layer>;
  readonly crossfades: readonly Overlap[];
}

const stacks = new Kept<readonly Clip[], Stack>();

/** The clips of a track as they lie on each other. Worked out once for each list of clips. */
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

/** The clips that can be heard, the lowest first, with those that each one will lie on. */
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

/** Of all that is heard at an edge of a clip and ends within it, what reaches furthest says how long the fade is. */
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

/** Two clips that meet at an edge of the upper one, by what they do there. */
interface Pair {
  readonly out: Clip;
  readonly into: Clip;
}

function pairAt(edge: ClipEdge, upper: Clip, lower: Clip): Pair {
  return edge === 'in' ? { out: lower, into: upper } : { out: upper, into: lower };
}

/** Whether one clip passes into the other, by what their edges say and then by the session's setting. */
function crossfadeAllowed({ autoCrossfade }: SessionState, { out, into }: Pair): boolean {
  const [left, right] = [out.fadeOut.xf, into.fadeIn.xf];
  return left !== false && right !== false && (left || right || autoCrossfade);
}

/** What a cut has kept of an edge counts until the rules come to something else, and while there is sound to fade over. */
function afterCuts(layer: Layer, edge: ClipEdge): Slope | null {
  const { clip, below, ruled } = layer;
  const { kept } = clip[fadeFields[edge]];
  if (!kept || !isSameSlope(kept.instead, ruled[edge])) return ruled[edge];
  if (!isOver(kept.heard)) return kept.heard;
  const sound = below.filter((lower) => !liesWithin(lower, layer)).map(({ hides }) => hides);
  const silence = gapsBetween(sound, spanBetween(clip, edge, 0, Math.min(kept.heard.to, clip.length)));
  return silence.length > 0 ? ruled[edge] : kept.heard;
}

/** The lower clips that are heard at a clip's fade and end in it. */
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

/** What passes into another clip fades as that one has it, unless a cut has kept another fade. */
function dropOwnFade({ slopes, ruled }: Layer, edge: ClipEdge): void {
  if (slopes[edge] === ruled[edge] && !isOver(slopes[edge])) slopes[edge] = null;
}

/** A short clip may have to go before it has quite come. */
function turnInTheMiddle({ clip, slopes }: Layer): void {
  const { in: coming, out: going } = slopes;
  if (!isOver(coming) || !isOver(going)) return;
  const excess = coming.to + going.to - clip.length;
  if (excess <= 0) return;
  slopes.in = { ...coming, to: coming.to - Math.floor(excess / 2) };
  slopes.out = { ...going, to: going.to - Math.ceil(excess / 2) };
}

/** Lays a clip on those below. */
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

/** Whether a clip lies wholly under another one, or did before they were cut. */
function liesWithin(lower: Layer, { clip, slopes }: Layer): boolean {
  return edges.every((edge) => {
    const slope = slopes[edge];
    const outermost = isOver(slope) ? frameAt(clip, edge, slope.from) : wholeEdge(clip, edge);
    const [first, last] = [outermost, wholeEdge(lower.clip, edge)];
    return edge === 'in' ? first <= last : first >= last;
  });
}

/** Whether a frame lies in the `heardSpans`. Hundreds of takes may lie there, and lists of theirs take long to make. */
function isHeardAt({ clip, gone, above }: Layer, frame: number): boolean {
  const holds = (span: FrameSpan) => span[0] <= frame && span[1] > frame;
  const isHidden = () => above.some((layer) => holds(layer.hides) && !layer.gone.some(holds));
  return holds([clip.start, clipEnd(clip)]) && !gone.some(holds) && !isHidden();
}

/** Where a clip is heard below those that lie on it. */
export function heardSpans({ clip, gone, above }: Layer): FrameSpan[] {
  const hidden = above.flatMap((layer) => gapsBetween(layer.gone, layer.hides));
  return gapsBetween([...gone, ...hidden], [clip.start, clipEnd(clip)]);
}

/** How a clip fades for those that lie on it. */
export function rampsOver({ clip, above }: Layer): Ramp[] {
  const within = ({ start, end }: Ramp): FrameSpan => [
    Math.max(start, clip.start),
    Math.min(end, clipEnd(clip)),
  ];
  return above.flatMap(({ ramps, gone }) =>
    ramps.flatMap((ramp) => gapsBetween(gone, within(ramp)).map(([start, end]) => ({ ...ramp, start, end }))),
  );
}
