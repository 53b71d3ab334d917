import { pointerTo } from '../kit/floats';
import { sweepFrames } from '../kit/sweep';
import { StereoEffect } from './stereo-effect';

/** An effect that something slow moves: it plans 32 frames ahead, whatever pieces the sound arrives in. */
export abstract class SweptEffect extends StereoEffect {
  private done: i32 = 0;
  /** Nothing was planned since the effect was cleared: values have nowhere to come from. */
  protected fresh: bool = true;

  /** Delays that moved faster would bend the pitch far enough to whistle. */
  protected get slideSeconds(): f32 {
    return 0.15;
  }

  clear(): void {
    this.done = 0;
    this.fresh = true;
  }

  /** Plans the next 32 frames. */
  protected abstract plan(): void;

  /** Processes `count` frames in place, of which the first is number `from` of those that were planned. */
  protected abstract renderPlanned(left: usize, right: usize, from: i32, count: i32): void;

  protected renderStereo(left: usize, right: usize, frames: i32): void {
    while (frames > 0) {
      if (this.done == 0) {
        this.plan();
        this.fresh = false;
      }
      const count = min(frames, sweepFrames - this.done);
      this.renderPlanned(left, right, this.done, count);
      this.done = (this.done + count) % sweepFrames;
      left = pointerTo(left, count);
      right = pointerTo(right, count);
      frames -= count;
    }
  }
}
