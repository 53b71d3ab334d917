import { decibelsToGain } from '../kit/decibels';
import { StereoMatrix } from '../kit/stereo-matrix';
import { Effect } from './effect';

const centerPan = 0;
const width = 1;
const gain = 2;

/** Kind 110: pans the mid signal, and scales the side signal. */
export class StereoExpander extends Effect {
  private matrix: StereoMatrix = new StereoMatrix();

  tune(frames: i32): void {
    const half = decibelsToGain(this.value(gain)) / 2;
    const side = (this.value(width) / 100) * half;
    // Constant-power panning.
    const angle = ((this.value(centerPan) / 100 + 1) * Math.PI) / 4;
    const left = <f32>(Math.SQRT2 * Math.cos(angle)) * half;
    const right = <f32>(Math.SQRT2 * Math.sin(angle)) * half;
    this.matrix.rampTo(left + side, left - side, right - side, right + side, frames);
  }

  render(samples: usize, stride: usize, frames: i32): void {
    if (this.channels > 1) this.matrix.apply(samples, samples + stride, frames);
  }
}
