import { CrossfadedSets, Crossfader } from '../kit/crossfader';
import { Effect } from './effect';

/**
 * An effect with settings that can't change while it runs, such as its frame size. It has two sets of processors, and
 * crossfades to the other one when such a setting changes.
 */
export abstract class CrossfadedEffect extends Effect implements CrossfadedSets {
  private crossfader: Crossfader = new Crossfader(this.channels, this.rate);

  /** The length of a frame in samples. By default, it is the latency, too. */
  protected abstract frameSize(): i32;

  abstract isSetUp(set: i32): bool;

  abstract restart(set: i32): void;

  abstract run(set: i32, samples: usize, stride: usize, frames: i32): void;

  latency(): i32 {
    return this.frameSize();
  }

  settlingFrames(): i32 {
    return this.latency();
  }

  clear(): void {
    this.crossfader.restart();
  }

  render(samples: usize, stride: usize, frames: i32): void {
    this.crossfader.process(this, samples, stride, frames);
  }
}

/** Rounds a frame size up to a power of two, within limits, as definitions do. */
export function frameSizeFrom(value: f32, minSize: i32, maxSize: i32): i32 {
  const size = <i32>min<f32>(<f32>maxSize, max<f32>(1, nearest(value)));
  return min(maxSize, max(minSize, size <= 1 ? 1 : 1 << (32 - clz(size - 1))));
}
