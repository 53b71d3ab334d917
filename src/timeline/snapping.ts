import { pickBeatRulerStep } from '../core/ui/ruler-steps';
import { getTimecodeSecond } from '../core/ui/time-format';
import type { TimeScale } from './ruler-ticks';

const snapPixels = 8;
const rulerSteps = [0.001, 0.01, 0.1, 0.5, 1, 5, 10, 30, 60];

/**
 * Returns the snap target that is nearest to a frame, the first of equally near ones. Undefined: none is within eight
 * pixels.
 */
export function nearestSnapTarget(
  frame: number,
  targets: Iterable<number>,
  framesPerPixel: number,
): number | undefined {
  let nearest: number | undefined;
  let distance = snapPixels * framesPerPixel;
  for (const target of targets) {
    const away = Math.abs(target - frame);
    if (away >= distance) continue;
    nearest = target;
    distance = away;
  }
  return nearest;
}

/**
 * Returns the nearest grid line if a frame is within a quarter of the step from it, else none. Positions between the
 * lines thus stay reachable on a fine grid.
 */
export function gridLinesNear(frame: number, step: number): number[] {
  const line = Math.round(frame / step) * step;
  return Math.abs(line - frame) <= step / 4 ? [Math.round(line)] : [];
}

/** The step of the snap grid in frames, so that its lines are at least `spacing` pixels apart. */
export function snapGridStep(
  framesPerPixel: number,
  { rate, format, options }: TimeScale,
  spacing: number,
): number {
  if (format === 'bars') return pickBeatRulerStep(framesPerPixel, rate, options, spacing);
  const needed = (spacing * framesPerPixel) / rate;
  return (rulerSteps.find((step) => step >= needed) ?? 60) * getTimecodeSecond(format, options) * rate;
}
