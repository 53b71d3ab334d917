import { Gain } from '../kit/gain';
import { Effect } from './effect';

const left = 0;
const right = 1;

/** Kind 1: a separate gain for each of two channels. */
export class Amplify extends Effect {
  private leftGain: Gain = new Gain();
  private rightGain: Gain = new Gain();

  tune(frames: i32): void {
    this.leftGain.rampToDecibels(this.value(left), frames);
    this.rightGain.rampToDecibels(this.value(right), frames);
  }

  render(samples: usize, stride: usize, frames: i32): void {
    this.leftGain.apply(samples, frames);
    if (this.channels > 1) this.rightGain.apply(samples + stride, frames);
  }
}
