import { floatAt } from '../kit/floats';
import { clampRatio, TimePitchEngine } from './engine';
import { StreamBuffer } from './stream-buffer';
import { StretchCurve } from './stretch-curve';
import { VariableResampler } from './variable-resampler';

/** Varispeed, as on a tape machine: pitch and duration change together. */
export class VarispeedEngine extends TimePitchEngine {
  /** Maps input frames to output frames. Its ratio is 1 / speed. */
  private curve: StretchCurve;
  private highestSpeed: f64;

  constructor(channels: i32, precision: f64, speed: f64) {
    super(channels, new VariableResampler(halfWidthFor(precision)));
    this.curve = new StretchCurve(1 / speed);
    this.highestSpeed = speed;
  }

  setCurve(points: usize, count: i32): void {
    this.highestSpeed = clampRatio(floatAt(points, 1));
    this.curve = new StretchCurve(1 / this.highestSpeed, count);
    for (let point = 0; point < count; point++) {
      const speed = clampRatio(floatAt(points, 2 * point + 1));
      this.curve.add(floatAt(points, 2 * point), 1 / speed);
      this.highestSpeed = Math.max(this.highestSpeed, speed);
    }
  }

  protected processInput(): void {}

  protected get outputLength(): i64 {
    return <i64>Math.round(this.curve.outputTimeAt(<f64>this.input.end));
  }

  protected completeFrames(margin: f64): f64 {
    return this.curve.outputTimeAt(<f64>this.input.end - margin);
  }

  protected positionAt(frame: i64): f64 {
    return this.curve.inputTimeAt(<f64>frame);
  }

  protected get maxSpeed(): f64 {
    return this.highestSpeed;
  }

  protected get sourceCount(): i32 {
    return 1;
  }

  protected source(_index: i32): StreamBuffer {
    return this.input;
  }

  protected discardBefore(position: f64): void {
    this.input.discardBefore(<i64>position);
  }
}

/** The half-width of the interpolation filter for a precision from 2 to 32. Lower values select the default. */
function halfWidthFor(precision: f64): i32 {
  if (!(precision >= 2)) return 24;
  return 2 * <i32>Math.min(32, precision);
}
