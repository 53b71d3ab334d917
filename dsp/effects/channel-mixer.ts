import { StereoMatrix } from '../kit/stereo-matrix';
import { Effect } from './effect';

const leftToLeft = 0;
const rightToLeft = 1;
const invertLeft = 2;
const leftToRight = 3;
const rightToRight = 4;
const invertRight = 5;

/** Kind 37: mixes each of two channels from both. */
export class ChannelMixer extends Effect {
  private matrix: StereoMatrix = new StereoMatrix();

  tune(frames: i32): void {
    // While a switch changes, the factor ramps from 1 to -1 through 0.
    const left: f32 = 1 - 2 * this.value(invertLeft);
    const right: f32 = 1 - 2 * this.value(invertRight);
    this.matrix.rampTo(
      (this.value(leftToLeft) / 100) * left,
      (this.value(rightToLeft) / 100) * left,
      (this.value(leftToRight) / 100) * right,
      (this.value(rightToRight) / 100) * right,
      frames,
    );
  }

  render(samples: usize, stride: usize, frames: i32): void {
    if (this.channels > 1) this.matrix.apply(samples, samples + stride, frames);
  }
}
