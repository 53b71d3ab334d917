import { pointerTo } from '../kit/floats';
import { Handover, handoverPiece } from '../kit/handover';
import { Effect } from './effect';

/**
 * An effect that works in frames of a size that holds while they run. It has its frames twice: when a parameter asks
 * for another size, the second set fills up unheard and then fades in. `set` is 0 or 1 below.
 */
export abstract class SizedEffect extends Effect {
  private heard: i32 = 0;
  private handover: Handover = new Handover(this.channels, this.rate);
  private restarted: bool = true;

  /** Samples in a frame, which is how far the output lags behind where a kernel says nothing else. */
  protected abstract frameSize(): i32;

  /** Whether a set runs as the parameters ask. */
  protected abstract isSetUp(set: i32): bool;

  /** Starts a set over from silence, as the parameters ask. */
  protected abstract restart(set: i32): void;

  /** Processes sound in place with one of the sets. */
  protected abstract run(set: i32, samples: usize, stride: usize, frames: i32): void;

  latency(): i32 {
    return this.frameSize();
  }

  /** After how many samples a set that starts from silence sounds as it should. */
  protected fillingTime(): i32 {
    return this.latency();
  }

  clear(): void {
    this.restarted = true;
  }

  render(samples: usize, stride: usize, frames: i32): void {
    if (this.restarted) {
      this.restarted = false;
      this.handover.cancel();
      this.restart(this.heard);
    }
    while (frames > 0) {
      if (!this.handover.underway && !this.isSetUp(this.heard)) {
        this.restart(1 - this.heard);
        this.handover.begin(this.fillingTime());
      }
      const count = this.handover.underway ? min(frames, handoverPiece) : frames;
      if (this.handover.underway) this.handOver(samples, stride, count);
      else this.run(this.heard, samples, stride, count);
      samples = pointerTo(samples, count);
      frames -= count;
    }
  }

  private handOver(samples: usize, stride: usize, count: i32): void {
    const copy = this.handover.copy(samples, stride, count);
    this.run(this.heard, samples, stride, count);
    this.run(1 - this.heard, copy, this.handover.copyStride, count);
    if (this.handover.mix(samples, stride, count)) this.heard = 1 - this.heard;
  }
}

/** A frame's size as definitions round it: up to a power of two, within limits. */
export function frameSizeFrom(value: f32, smallest: i32, largest: i32): i32 {
  const size = <i32>min<f32>(<f32>largest, max<f32>(1, nearest(value)));
  return min(largest, max(smallest, size <= 1 ? 1 : 1 << (32 - clz(size - 1))));
}
