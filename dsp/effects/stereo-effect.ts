import { copyFloats, pointerTo } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { Effect } from './effect';

/** The largest block that a stereo effect processes at a time. */
export const maxStereoFrames: i32 = 256;

/** An effect that always processes two channels. Mono sound is copied to both, and the left output is used. */
export abstract class StereoEffect extends Effect {
  private monoCopy: usize = allocateFloats(maxStereoFrames);

  /** Processes up to 256 frames in place. */
  protected abstract renderStereo(left: usize, right: usize, frames: i32): void;

  render(samples: usize, stride: usize, frames: i32): void {
    for (; frames > 0; frames -= maxStereoFrames) {
      const count = min(frames, maxStereoFrames);
      if (this.channels == 1) copyFloats(this.monoCopy, samples, count);
      this.renderStereo(samples, this.channels == 1 ? this.monoCopy : samples + stride, count);
      samples = pointerTo(samples, count);
    }
  }
}
