import { CrossfadedSets, Crossfader } from '../kit/crossfader';
import { Effect } from './effect';

/**
 * An effect with frames whose size can't change while they run. It has two sets of them, and crossfades to the other
 * one when a parameter changes the size.
 */
export abstract class SizedEffect extends Effect implements CrossfadedSets {
  private handover: Crossfader = new Crossfader(this.channels, this.rate);

  /** The length of a frame in samples. By default, it is the latency, too. */
  protected abstract frameSize(): i32;

  abstract isSetUp(set: i32): bool;

  abstract restart(set: i32): void;

  abstract run(set: i32, samples: usize, stride: usize, frames: i32): void;

  latency(): i32 {
    return this.frameSize();
  }

  latencyFrames(): i32 {
    return this.latency();
  }

  clear(): void {
    this.handover.restart();
  }

  render(samples: usize, stride: usize, frames: i32): void {
    this.handover.process(this, samples, stride, frames);
  }
}

/** Rounds a frame size up to a power of two, within limits, as definitions do. */
export function frameSizeFrom(value: f32, smallest: i32, largest: i32): i32 {
  const size = <i32>min<f32>(<f32>largest, max<f32>(1, nearest(value)));
  return min(largest, max(smallest, size <= 1 ? 1 : 1 << (32 - clz(size - 1))));
}
