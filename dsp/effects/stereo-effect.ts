import { copyFloats, pointerTo } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { Effect } from './effect';

/** Frames that a stereo effect gets at a time, at most. */
export const stereoPiece: i32 = 256;

/** An effect that always hears two channels. A single one stands on both sides, and its left output counts. */
export abstract class StereoEffect extends Effect {
  private double: usize = allocateFloats(stereoPiece);

  /** Processes up to 256 frames in place. */
  protected abstract renderStereo(left: usize, right: usize, frames: i32): void;

  render(samples: usize, stride: usize, frames: i32): void {
    for (; frames > 0; frames -= stereoPiece) {
      const count = min(frames, stereoPiece);
      if (this.channels == 1) copyFloats(this.double, samples, count);
      this.renderStereo(samples, this.channels == 1 ? this.double : samples + stride, count);
      samples = pointerTo(samples, count);
    }
  }
}
