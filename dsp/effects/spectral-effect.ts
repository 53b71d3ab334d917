import { makeTransforms, OverlapAdd, SpectralChange } from '../kit/overlap-add';
import { CrossfadedEffect } from './crossfaded-effect';

/**
 * An effect that changes the spectra of overlapping frames. Kernels keep their state separately for each lane: a
 * channel of one of the two sets of frames.
 */
export abstract class SpectralEffect extends CrossfadedEffect implements SpectralChange {
  private sets: StaticArray<OverlapAdd> = new StaticArray<OverlapAdd>(2);

  constructor(rate: f32, channels: i32, smallest: i32, largest: i32, parts: i32 = 1) {
    super(rate, channels);
    const transforms = makeTransforms(smallest, largest);
    for (let set = 0; set < 2; set++) {
      this.sets[set] = new OverlapAdd(transforms, channels, parts);
      this.sets[set].firstLane = set * channels;
    }
  }

  /** Frames over each sample. */
  protected overlap(): i32 {
    return 4;
  }

  /** The latency in samples. It can be shorter than a frame. */
  protected lag(): i32 {
    return this.frameSize();
  }

  /** Clears the state of the lanes of `frames`, whose size and overlap have changed. */
  protected abstract restartFrames(frames: OverlapAdd): void;

  abstract changeSpectra(frames: OverlapAdd, part: i32): void;

  expectSpectra(_frames: OverlapAdd, _part: i32): void {}

  isSetUp(set: i32): bool {
    const frames = this.sets[set];
    const isSized = frames.size == this.frameSize() && frames.lag == this.lag();
    return isSized && frames.hop * this.overlap() == frames.span;
  }

  restart(set: i32): void {
    this.sets[set].restart(this.frameSize(), this.overlap(), this.lag());
    this.restartFrames(this.sets[set]);
  }

  run(set: i32, samples: usize, stride: usize, frames: i32): void {
    this.sets[set].process(samples, stride, frames, this);
  }
}
