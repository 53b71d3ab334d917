import { makeTransforms, OverlapAdd, SpectralProcessor } from '../kit/overlap-add';
import { CrossfadedEffect } from './crossfaded-effect';

/**
 * An effect that changes the spectra of overlapping frames. Kernels keep a separate state for each channel of both sets
 * of frames.
 */
export abstract class SpectralEffect extends CrossfadedEffect implements SpectralProcessor {
  private sets: StaticArray<OverlapAdd> = new StaticArray<OverlapAdd>(2);

  constructor(rate: f32, channels: i32, minSize: i32, maxSize: i32, parts: i32 = 1) {
    super(rate, channels);
    const transforms = makeTransforms(minSize, maxSize);
    for (let set = 0; set < 2; set++) {
      this.sets[set] = new OverlapAdd(transforms, channels, parts);
      this.sets[set].firstState = set * channels;
    }
  }

  /** The number of frames that overlap at each sample. */
  protected overlap(): i32 {
    return 4;
  }

  /** The latency in samples. It can be shorter than a frame. */
  protected frameLatency(): i32 {
    return this.frameSize();
  }

  /** Clears the states of `frames`, whose size and overlap have changed. */
  protected abstract restartFrames(frames: OverlapAdd): void;

  abstract processSpectra(frames: OverlapAdd, part: i32): void;

  previewSpectra(_frames: OverlapAdd, _part: i32): void {}

  isSetUp(set: i32): bool {
    const frames = this.sets[set];
    const isSized = frames.size == this.frameSize() && frames.latency == this.frameLatency();
    return isSized && frames.hop * this.overlap() == frames.synthesisLength;
  }

  restart(set: i32): void {
    this.sets[set].restart(this.frameSize(), this.overlap(), this.frameLatency());
    this.restartFrames(this.sets[set]);
  }

  run(set: i32, samples: usize, stride: usize, frames: i32): void {
    this.sets[set].process(samples, stride, frames, this);
  }
}
