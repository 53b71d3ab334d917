import { clamp } from '../kit/clamp';
import { floatAt, setFloat } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { LevelCurve } from './level-curve';

/** The curve is sampled at every tenth of a dB, the resolution of its points. */
const minLevel: f32 = -100;
const maxLevel: f32 = 40;
const stepsPerDecibel: f32 = 10;
const steps: i32 = 1400;

/** A transfer curve from input to output levels, in dB, which can ramp to another one. */
export class DrawnCurve extends LevelCurve {
  /** The gain for each level: the current one and its target. */
  private gains: usize = allocateFloats(steps + 1);
  private targets: usize = allocateFloats(steps + 1);
  private isConstant: bool = true;

  /**
   * Reads pairs of an input and an output level, ascending. Below the first one, the gain is constant. Above the last
   * one, the last line is extrapolated.
   */
  setPoints(points: usize, count: i32): void {
    let right = 1;
    for (let step = 0; step <= steps; step++) {
      const level = minLevel + <f32>step / stepsPerDecibel;
      while (right < count - 1 && floatAt(points, 2 * right) < level) right++;
      setFloat(this.targets, step, count > 0 ? gainAt(points, count, right, level) : 0);
    }
    this.isConstant = false;
  }

  /** Advances the ramp to the latest curve by `step` frames. `frames` are left until its end. */
  advanceRamp(step: i32, frames: i32): void {
    if (this.isConstant) return;
    this.isConstant = frames <= step;
    const progress: f32 = this.isConstant ? 1 : <f32>step / <f32>frames;
    for (let i = 0; i <= steps; i++) {
      const gain = floatAt(this.gains, i);
      const target = floatAt(this.targets, i);
      setFloat(this.gains, i, this.isConstant ? target : gain + progress * (target - gain));
    }
  }

  write(levels: usize, gains: usize, count: i32): void {
    for (let i = 0; i < count; i++) {
      const position = clamp((floatAt(levels, i) - minLevel) * stepsPerDecibel, 0, <f32>steps);
      const step = min(steps - 1, <i32>position);
      const gain = floatAt(this.gains, step);
      setFloat(gains, i, gain + (position - <f32>step) * (floatAt(this.gains, step + 1) - gain));
    }
  }
}

function gainAt(points: usize, count: i32, right: i32, level: f32): f32 {
  const first = floatAt(points, 1) - floatAt(points, 0);
  if (count < 2 || level <= floatAt(points, 0)) return first;
  const from = floatAt(points, 2 * right - 2);
  const to = floatAt(points, 2 * right);
  const start = floatAt(points, 2 * right - 1);
  const end = floatAt(points, 2 * right + 1);
  if (to - from < 1e-6) return end - level;
  return start - from + ((level - from) * (end - start - (to - from))) / (to - from);
}
