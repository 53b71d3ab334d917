import { pickBeatRulerStep } from '../core/ui/ruler-steps';
import type { TimeScale } from './ruler-ticks';

const catchPixels = 8;
const rulerSteps = [0.001, 0.01, 0.1, 0.5, 1, 5, 10, 30, 60];

/** The target nearest to a frame, the first of equally near ones. Undefined when none is within eight pixels. */
export function nearestTarget(
  frame: number,
  targets: Iterable<number>,
  framesPerPixel: number,
): number | undefined {
  let nearest: number | undefined;
  let distance = catchPixels * framesPerPixel;
  for (const target of targets) {
    const away = Math.abs(target - frame);
    if (away >= distance) continue;
    nearest = target;
    distance = away;
  }
  return nearest;
}

/**
 * The line of a grid that a frame can catch on. It reaches no further than a quarter of the way to the next one, so that
 * the places between them stay within reach where the lines lie close.
 */
export function gridLine(frame: number, step: number): number[] {
  const line = Math.round(frame / step) * step;
  return Math.abs(line - frame) <= step / 4 ? [Math.round(line)] : [];
}

/** The frames from one line of the grid to the next, so that they are `spacing` pixels apart or more. */
export function snapStep(framesPerPixel: number, scale: TimeScale, spacing: number): number {
  if (scale.format === 'bars') return pickBeatRulerStep(framesPerPixel, scale.rate, scale.options, spacing);
  const needed = (spacing * framesPerPixel) / scale.rate;
  return (rulerSteps.find((step) => step >= needed) ?? 60) * scale.rate;
}
