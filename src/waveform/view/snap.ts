import { type AudioState, stateLength } from '../../audio/state';
import { findZeroCrossing } from '../../audio/zero-crossings';
import { type Marker, markerEdges } from '../../core/documents/markers';
import type { SnapSettings } from '../../core/pref-defaults';
import type { TimeScale } from '../../timeline/ruler-ticks';
import { gridLinesNear, nearestSnapTarget, snapGridStep } from '../../timeline/snapping';

/** The snapping settings with everything in an audio file that a position can snap to. */
export interface SnapContext {
  readonly settings: SnapSettings;
  readonly framesPerPixel: number;
  readonly state: AudioState;
  readonly markers: readonly Marker[];
  readonly scale: TimeScale;
  /** Audio frames. */
  readonly framesPerVideoFrame: number;
}

/**
 * Snaps a frame to the nearest target within eight pixels. At equal distances, the order is: markers, ends of the file,
 * ruler, video frames. Zero crossings only apply if there is no other target. Without any, the frame is rounded.
 */
export function snapFrame(frame: number, context: SnapContext): number {
  const { settings, framesPerPixel, state } = context;
  const target = nearestSnapTarget(frame, targetsNear(frame, context), framesPerPixel);
  const maxDistance = Math.max(8, Math.round(6 * framesPerPixel));
  const crossing =
    settings.zero && target === undefined ? nearestZeroCrossing(state, frame, maxDistance) : undefined;
  return Math.round(target ?? crossing ?? frame);
}

function* targetsNear(frame: number, context: SnapContext): Generator<number> {
  const { settings, framesPerPixel, state, markers, scale, framesPerVideoFrame } = context;
  if (settings.markers) yield* markerEdges(markers);
  yield 0;
  yield stateLength(state);
  if (settings.ruler || settings.rulerFine) {
    yield* gridLinesNear(frame, snapGridStep(framesPerPixel, scale, settings.rulerFine ? 3 : 12));
  }
  if (settings.frames) yield* gridLinesNear(frame, framesPerVideoFrame);
}

/** Searches the first channel only. */
function nearestZeroCrossing(state: AudioState, frame: number, maxDistance: number): number | undefined {
  const from = Math.max(0, Math.round(frame) - maxDistance);
  const channels = state.channels.slice(0, 1).map((channel) => channel.slice(from, from + 2 * maxDistance));
  const middle = Math.round(frame) - from;
  // Without a crossing, `findZeroCrossing` returns the frame where it started.
  const before = findZeroCrossing({ ...state, channels }, middle, -1);
  const after = findZeroCrossing({ ...state, channels }, middle - 1, 1);
  if (before === middle && after < middle) return undefined;
  const isBefore = after < middle || (before < middle && frame - from - before <= from + after - frame);
  return from + (isBefore ? before : after);
}
