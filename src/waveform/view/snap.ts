import { type AudioState, stateLength } from '../../audio/state';
import { findZeroCrossing } from '../../audio/zero-crossings';
import { type Marker, markerEdges } from '../../core/documents/markers';
import type { SnapSettings } from '../../core/pref-defaults';
import type { TimeScale } from '../../timeline/ruler-ticks';
import { gridLine, nearestTarget, snapStep } from '../../timeline/snapping';

/** What a place in an audio file can catch on. */
export interface SnapTargets {
  readonly settings: SnapSettings;
  readonly framesPerPixel: number;
  readonly state: AudioState;
  readonly markers: readonly Marker[];
  readonly scale: TimeScale;
  /** Frames of audio per video frame. */
  readonly framesPerVideoFrame: number;
}

/**
 * The nearest target within eight pixels of a frame, or the frame itself as a whole number. Of equally near
 * ones the first wins: markers, the file's ends, the ruler, video frames. Zero crossings come last.
 */
export function snapFrame(frame: number, targets: SnapTargets): number {
  const { settings, framesPerPixel, state } = targets;
  const target = nearestTarget(frame, targetsNear(frame, targets), framesPerPixel);
  const maxDistance = Math.max(8, Math.round(6 * framesPerPixel));
  const crossing =
    settings.zero && target === undefined ? nearestZeroCrossing(state, frame, maxDistance) : undefined;
  return Math.round(target ?? crossing ?? frame);
}

function* targetsNear(frame: number, targets: SnapTargets): Generator<number> {
  const { settings, framesPerPixel, state, markers, scale, framesPerVideoFrame } = targets;
  if (settings.markers) yield* markerEdges(markers);
  yield 0;
  yield stateLength(state);
  if (settings.ruler || settings.rulerFine) {
    yield* gridLine(frame, snapStep(framesPerPixel, scale, settings.rulerFine ? 3 : 12));
  }
  if (settings.frames) yield* gridLine(frame, framesPerVideoFrame);
}

/** Of the first channel, no further away than `reach`. */
function nearestZeroCrossing(state: AudioState, frame: number, maxDistance: number): number | undefined {
  const from = Math.max(0, Math.round(frame) - maxDistance);
  const channels = state.channels.slice(0, 1).map((channel) => channel.slice(from, from + 2 * maxDistance));
  const middle = Math.round(frame) - from;
  // Without a crossing these return the place they were given.
  const before = findZeroCrossing({ ...state, channels }, middle, -1);
  const after = findZeroCrossing({ ...state, channels }, middle - 1, 1);
  if (before === middle && after < middle) return undefined;
  const isBefore = after < middle || (before < middle && frame - from - before <= from + after - frame);
  return from + (isBefore ? before : after);
}
