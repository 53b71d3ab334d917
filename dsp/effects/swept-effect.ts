import { pointerTo } from '../kit/floats';
import { lfoFrames } from '../kit/lfo';
import { StereoEffect } from './stereo-effect';

/** An effect with slow modulation, which is computed for 32 frames at a time, whatever the length of blocks. */
export abstract class SweptEffect extends StereoEffect {
  private done: i32 = 0;
  /** Whether nothing was planned since the effect was cleared. Then values start without a ramp. */
  protected fresh: bool = true;

  /** Faster changes of delays would shift the pitch too far. */
  protected get slideSeconds(): f32 {
    return 0.15;
  }

  clear(): void {
    this.done = 0;
    this.fresh = true;
  }

  /** Plans the next 32 frames. */
  protected abstract plan(): void;

  /** Processes `count` frames in place, starting at index `from` of the planned ones. */
  protected abstract renderPlanned(left: usize, right: usize, from: i32, count: i32): void;

  protected renderStereo(left: usize, right: usize, frames: i32): void {
    while (frames > 0) {
      if (this.done == 0) {
        this.plan();
        this.fresh = false;
      }
      const count = min(frames, lfoFrames - this.done);
      this.renderPlanned(left, right, this.done, count);
      this.done = (this.done + count) % lfoFrames;
      left = pointerTo(left, count);
      right = pointerTo(right, count);
      frames -= count;
    }
  }
}
