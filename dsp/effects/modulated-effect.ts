import { pointerTo } from '../kit/floats';
import { lfoFrames } from '../kit/lfo';
import { StereoEffect } from './stereo-effect';

/** An effect with slow modulation, which is computed for 32 frames at a time, whatever the length of blocks. */
export abstract class ModulatedEffect extends StereoEffect {
  private rendered: i32 = 0;
  /** Whether no frames were processed since the effect was cleared. Then values start without a ramp. */
  protected isCleared: bool = true;

  /** Faster changes of delays would shift the pitch too far. */
  protected get rampSeconds(): f32 {
    return 0.15;
  }

  clear(): void {
    this.rendered = 0;
    this.isCleared = true;
  }

  /** Computes the modulation of the next 32 frames. */
  protected abstract updateModulation(): void;

  /** Processes `count` frames in place. `from` is their index in the current modulation. */
  protected abstract renderModulated(left: usize, right: usize, from: i32, count: i32): void;

  protected renderStereo(left: usize, right: usize, frames: i32): void {
    while (frames > 0) {
      if (this.rendered == 0) {
        this.updateModulation();
        this.isCleared = false;
      }
      const count = min(frames, lfoFrames - this.rendered);
      this.renderModulated(left, right, this.rendered, count);
      this.rendered = (this.rendered + count) % lfoFrames;
      left = pointerTo(left, count);
      right = pointerTo(right, count);
      frames -= count;
    }
  }
}
