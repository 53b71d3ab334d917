import { Handover, TwoSets } from '../kit/handover';
import { Effect } from './effect';

/**
 * An effect that works in frames of a size that holds while they run. It has its frames twice, so that a parameter can
 * ask for another size.
 */
export abstract class SizedEffect extends Effect implements TwoSets {
  private handover: Handover = new Handover(this.channels, this.rate);

  /** Samples in a frame, which is how far the output lags behind where a kernel says nothing else. */
  protected abstract frameSize(): i32;

  abstract isSetUp(set: i32): bool;

  abstract restart(set: i32): void;

  abstract run(set: i32, samples: usize, stride: usize, frames: i32): void;

  latency(): i32 {
    return this.frameSize();
  }

  fillingTime(): i32 {
    return this.latency();
  }

  clear(): void {
    this.handover.restart();
  }

  render(samples: usize, stride: usize, frames: i32): void {
    this.handover.process(this, samples, stride, frames);
  }
}

/** A frame's size as definitions round it: up to a power of two, within limits. */
export function frameSizeFrom(value: f32, smallest: i32, largest: i32): i32 {
  const size = <i32>min<f32>(<f32>largest, max<f32>(1, nearest(value)));
  return min(largest, max(smallest, size <= 1 ? 1 : 1 << (32 - clz(size - 1))));
}
