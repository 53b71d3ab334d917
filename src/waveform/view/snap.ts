import { type AudioState, stateLength } from '../../audio/state';
import { findZeroCrossing } from '../../audio/zero-crossings';
import { type Marker, markerEnd } from '../../core/documents/markers';
import type { SnapSettings } from '../../core/pref-defaults';
import { pickBeatRulerStep } from '../../core/ui/ruler-steps';
import type { TimeScale } from '../../timeline/ruler-ticks';

/** What a place in an audio file can catch on. */
export interface SnapTargets {
  readonly settings: SnapSettings;
  readonly framesPerPixel: number;
  readonly state: AudioState;
  readonly markers: readonly Marker[];
  readonly scale: TimeScale;
  /** Frames of audio per video frame. */
  readonly videoFrame: number;
}

const catchPixels = 8;
const rulerSteps = [0.001, 0.01, 0.1, 0.5, 1, 5, 10, 30, 60];

/**
 * The nearest target within eight pixels of a frame, or the frame itself as a whole number. Of equally near
 * ones the first wins: markers, the file's ends, the ruler, video frames. Zero crossings come last.
 */
export function snapFrame(frame: number, targets: SnapTargets): number {
  const { settings, framesPerPixel, state } = targets;
  let best: number | undefined;
  let distance = catchPixels * framesPerPixel;
  for (const candidate of candidatesNear(frame, targets)) {
    const away = Math.abs(candidate - frame);
    if (away >= distance) continue;
    best = candidate;
    distance = away;
  }
  if (best === undefined && settings.zero) {
    best = nearestZeroCrossing(state, frame, Math.max(8, Math.round(6 * framesPerPixel)));
  }
  return Math.round(best ?? frame);
}

function* candidatesNear(frame: number, targets: SnapTargets): Generator<number> {
  const { settings, state, markers, videoFrame } = targets;
  if (settings.markers) {
    for (const marker of markers) {
      yield marker.start;
      if (marker.duration > 0) yield markerEnd(marker);
    }
  }
  yield 0;
  yield stateLength(state);
  if (settings.ruler || settings.rulerFine) {
    const step = rulerStep(targets);
    yield Math.round(frame / step) * step;
  }
  if (settings.frames) yield Math.round(Math.round(frame / videoFrame) * videoFrame);
}

function rulerStep({ settings, framesPerPixel, scale }: SnapTargets): number {
  const spacing = settings.rulerFine ? 3 : 12;
  if (scale.format === 'bars') return pickBeatRulerStep(framesPerPixel, scale.rate, scale.options, spacing);
  const needed = (spacing * framesPerPixel) / scale.rate;
  return (rulerSteps.find((step) => step >= needed) ?? 60) * scale.rate;
}

/** Of the first channel, no further away than `reach`. */
function nearestZeroCrossing(state: AudioState, frame: number, reach: number): number | undefined {
  const from = Math.max(0, Math.round(frame) - reach);
  const channels = state.channels.slice(0, 1).map((channel) => channel.slice(from, from + 2 * reach));
  const middle = Math.round(frame) - from;
  // Without a crossing these return the place they were given.
  const before = findZeroCrossing({ ...state, channels }, middle, -1);
  const after = findZeroCrossing({ ...state, channels }, middle - 1, 1);
  if (before === middle && after < middle) return undefined;
  const isBefore = after < middle || (before < middle && frame - from - before <= from + after - frame);
  return from + (isBefore ? before : after);
}
