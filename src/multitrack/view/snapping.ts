import { markerEdges } from '../../core/documents/markers';
import { lowerBound } from '../../core/lower-bound';
import { getTimeFormatFrameRate } from '../../core/ui/time-format';
import { sourceLength } from '../../session/pool';
import { clipEnd } from '../../session/queries';
import { timeScaleOf } from '../../timeline/ruler-ticks';
import { gridLinesNear, nearestSnapTarget, snapGridStep } from '../../timeline/snapping';
import type { SnapExclusions } from '../../timeline/timeline-view';
import type { MultitrackView } from './multitrack-view';

const minGridSpacing = 12;
/** The pixels by which a snap target must be nearer than a beat to win over it. */
const beatAdvantage = 2;
/** The number of snap targets beyond which loops add no more. A short source can repeat thousands of times. */
const maxTargets = 5000;

export interface SnapOptions {
  /** The moving clips, or the id of the moving marker, which are no snap targets. */
  exclude?: ReadonlySet<string> | string;
  moves?: SnapExclusions['moves'];
  /** Disables snapping. */
  off?: boolean;
}

/** The step of the snap grid in frames. */
export function rulerStepFrames({ app, doc, fpp }: MultitrackView): number {
  return snapGridStep(fpp, timeScaleOf(app, doc.sampleRate), minGridSpacing);
}

/**
 * The beat that a frame snaps to in place of another target, in bars and beats. The target has to be clearly nearer to
 * win: music that snaps to the edge of a take beside the beat would be out of time.
 */
function preferredBeat(view: MultitrackView, frame: number, target: number): number | undefined {
  const { app, fpp } = view;
  if (app.prefs.get('timeFormat') !== 'bars' || !app.prefs.get('snap').ruler) return undefined;
  const step = rulerStepFrames(view);
  const maxDistance = Math.abs(target - frame) + beatAdvantage * fpp;
  // Frames between two beats don't snap to them, but to a target beside one.
  const beats = [frame, target].flatMap((at) => gridLinesNear(at, step));
  return beats.find((beat) => Math.abs(beat - frame) < maxDistance);
}

/** Snaps a frame to a target within eight pixels. Except for beats, grid lines only apply if no other target is near. */
export function snapFrame(
  view: MultitrackView,
  frame: number,
  { exclude, moves, off }: SnapOptions = {},
): number {
  if (off || !view.app.prefs.get('snapping')) return Math.round(frame);
  const targets =
    typeof exclude === 'string' ? otherMarkers(view, exclude) : snapTargets(view, exclude, moves);
  const near = nearestSnapTarget(frame, targets, view.fpp);
  if (near !== undefined) return Math.round(preferredBeat(view, frame, near) ?? near);
  return Math.round(nearestSnapTarget(frame, gridLines(gridSteps(view), frame), view.fpp) ?? frame);
}

/**
 * Finds the smallest move that snaps one of several edges to a target. The first edge prefers beats. `at` is the target,
 * or null.
 */
export function snapEdges(
  view: MultitrackView,
  edges: readonly number[],
  { exclude, off }: SnapOptions & { exclude?: ReadonlySet<string> } = {},
): { delta: number; at: number | null } {
  let best: { delta: number; at: number | null } = { delta: 0, at: null };
  if (off || !view.app.prefs.get('snapping')) return best;
  // Binary search: each edge is compared only with its two neighbours, since thousands of clips may move past thousands
  // of others.
  const targets = Float64Array.from(snapTargets(view, exclude)).sort();
  const steps = gridSteps(view);
  let minDistance: number | undefined;
  for (const edge of edges) {
    const next = lowerBound(targets, edge);
    const neighbours = targets.subarray(Math.max(0, next - 1), next + 1);
    const at = nearestSnapTarget(edge, [...neighbours, ...gridLines(steps, edge)], view.fpp);
    if (at === undefined || (minDistance !== undefined && Math.abs(at - edge) >= minDistance)) continue;
    minDistance = Math.abs(at - edge);
    best = { delta: at - edge, at };
  }
  if (best.at === null) return best;
  const [first] = edges;
  const beat = preferredBeat(view, first, first + best.delta);
  return beat === undefined ? best : { delta: beat - first, at: beat };
}

function otherMarkers({ doc }: MultitrackView, exclude: string): number[] {
  const others = doc.state.markers.filter(({ id }) => id !== exclude);
  return [0, ...others.map(({ start }) => start)];
}

/** The snap targets of the session without the preview of the gesture. Only those in or near the view are included. */
function snapTargets(
  { app, doc, fpp }: MultitrackView,
  exclude?: ReadonlySet<string>,
  moves?: SnapExclusions['moves'],
): number[] {
  const { state, cursor, hasSelection, selection, view, pool } = doc;
  const { markers, clips, loops } = app.prefs.get('snap');
  const targets = moves ? [0] : [0, cursor];
  if (hasSelection && moves !== 'selection') targets.push(selection.start, selection.end);
  if (markers) targets.push(...markerEdges(state.markers));
  const margin = 100 * fpp;
  const [from, to] = [view.start - margin, view.end + margin];
  for (const clip of state.clips) {
    const end = clipEnd(clip);
    if ((!clips && !loops) || exclude?.has(clip.id) || end < from || clip.start > to) continue;
    if (clips) targets.push(clip.start, end);
    const length = loops && clip.loop ? sourceLength(pool, clip.sourceId) : 0;
    if (length === 0) continue;
    const firstLoopEdge = clip.start - clip.offset + length;
    const skippedLoops = Math.max(0, Math.floor((from - firstLoopEdge) / length));
    for (
      let loopEdge = firstLoopEdge + skippedLoops * length;
      loopEdge < Math.min(end, to);
      loopEdge += length
    ) {
      if (targets.length >= maxTargets) break;
      targets.push(loopEdge);
    }
  }
  return targets;
}

/** The step of each active grid in frames. */
function gridSteps(view: MultitrackView): number[] {
  const { ruler, rulerFine, frames } = view.app.prefs.get('snap');
  const step = rulerStepFrames(view);
  return [
    ...(ruler ? [step] : []),
    ...(rulerFine ? [step / 10] : []),
    ...(frames ? [view.doc.sampleRate / getTimeFormatFrameRate(view.app.prefs)] : []),
  ];
}

function gridLines(steps: readonly number[], frame: number): number[] {
  return steps.flatMap((step) => gridLinesNear(frame, step));
}
