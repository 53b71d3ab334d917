import { markerEdges } from '../../core/documents/markers';
import { lowerBound } from '../../core/lower-bound';
import { getBeatSeconds, getTimeFormatFrameRate } from '../../core/ui/time-format';
import { sourceLength } from '../../session/pool';
import { clipEnd } from '../../session/queries';
import { timeScaleOf } from '../../timeline/ruler-ticks';
import { gridLinesNear, nearestSnapTarget, snapGridStep } from '../../timeline/snapping';
import type { SnapExclusions } from '../../timeline/timeline-view';
import type { MultitrackView } from './multitrack-view';

const minGridSpacing = 12;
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

/** Snaps a frame to a target within eight pixels. Grid lines only apply if no other target is near. */
export function snapFrame(
  view: MultitrackView,
  frame: number,
  { exclude, moves, off }: SnapOptions = {},
): number {
  if (off || !view.app.prefs.get('snapping')) return Math.round(frame);
  // Gestures that trim or stretch a clip exclude it. The clip joins its neighbours exactly.
  const align = exclude ? undefined : alignToBeats(view);
  const targets =
    typeof exclude === 'string' ? otherMarkers(view, exclude) : snapTargets(view, exclude, moves, align);
  const near = nearestSnapTarget(frame, targets, view.fpp);
  return Math.round(near ?? nearestSnapTarget(frame, gridLines(gridSteps(view), frame), view.fpp) ?? frame);
}

/**
 * Finds the smallest move that snaps one of several edges to a target. `at` is the target, or null. In bars and beats,
 * the first edge snaps to a marker or the playhead less than a pixel away, even if another edge is nearer to a beat.
 */
export function snapEdges(
  view: MultitrackView,
  edges: readonly number[],
  { exclude, off }: SnapOptions & { exclude?: ReadonlySet<string> } = {},
): { delta: number; at: number | null } {
  let best: { delta: number; at: number | null } = { delta: 0, at: null };
  if (off || !view.app.prefs.get('snapping')) return best;
  if (snapsToBeats(view)) {
    const [first] = edges;
    const point = nearestSnapTarget(first, pointTargets(view), view.fpp);
    if (point !== undefined && Math.abs(point - first) < view.fpp) return { delta: point - first, at: point };
  }
  // Binary search: each edge is compared only with its two neighbours, since thousands of clips may move past thousands
  // of others.
  const targets = Float64Array.from(snapTargets(view, exclude, undefined, alignToBeats(view))).sort();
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
  return best;
}

function otherMarkers({ doc }: MultitrackView, exclude: string): number[] {
  const others = doc.state.markers.filter(({ id }) => id !== exclude);
  return [0, ...others.map(({ start }) => start)];
}

function snapsToBeats({ app }: MultitrackView): boolean {
  return app.prefs.get('timeFormat') === 'bars' && app.prefs.get('snap').ruler;
}

/**
 * Returns a function that moves the edges of clips onto beats less than a pixel away, in bars and beats. Nobody can see
 * which of the two a cut or a clip is aimed at, and beside the beat it would be out of time.
 */
function alignToBeats(view: MultitrackView): (edge: number) => number {
  const { app, doc, fpp } = view;
  if (!snapsToBeats(view)) return (edge) => edge;
  // Close up, the ruler divides beats. With these lines, clips that are dragged together would leave gaps.
  const step = Math.max(rulerStepFrames(view), getBeatSeconds(app.timeOptions()) * doc.sampleRate);
  // Clips that were cut at the playhead stay aligned to it. Otherwise, the next cut there could miss it.
  const points = new Set(pointTargets(view));
  return (edge) =>
    points.has(edge) ? edge : (gridLinesNear(edge, step).find((beat) => Math.abs(beat - edge) < fpp) ?? edge);
}

/** The playhead, the edges of the selection, and markers. */
function pointTargets({ app, doc }: MultitrackView, moves?: SnapExclusions['moves']): number[] {
  const { state, cursor, hasSelection, selection } = doc;
  const targets = moves ? [0] : [0, cursor];
  if (hasSelection && moves !== 'selection') targets.push(selection.start, selection.end);
  if (app.prefs.get('snap').markers) targets.push(...markerEdges(state.markers));
  return targets;
}

/** The snap targets of the session without the preview of the gesture. Only those in or near the view are included. */
function snapTargets(
  view: MultitrackView,
  exclude?: ReadonlySet<string>,
  moves?: SnapExclusions['moves'],
  align = (edge: number) => edge,
): number[] {
  const { app, doc, fpp } = view;
  const { state, pool } = doc;
  const { clips, loops } = app.prefs.get('snap');
  const targets = pointTargets(view, moves);
  const margin = 100 * fpp;
  const [from, to] = [doc.view.start - margin, doc.view.end + margin];
  for (const clip of state.clips) {
    const end = clipEnd(clip);
    if ((!clips && !loops) || exclude?.has(clip.id) || end < from || clip.start > to) continue;
    if (clips) targets.push(align(clip.start), align(end));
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
      targets.push(align(loopEdge));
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
