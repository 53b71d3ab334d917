import { copyFloats, pointerTo } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { Effect } from './effect';

/** The most frames that a stereo effect processes at a time. */
export const stereoPiece: i32 = 256;

/** An effect that always processes two channels. Mono sound is copied to both, and the left output is used. */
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
