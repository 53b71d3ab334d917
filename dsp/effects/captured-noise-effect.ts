import { pointerTo } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { OverlapAdd } from '../kit/overlap-add';
import { frameSizeFrom } from './crossfaded-effect';
import { NoiseEffect, overlapFor } from './noise-effect';

const minSize = 256;
const maxSize = 16384;

/** An effect that attenuates previously measured noise. The measurement is converted once for each frame size. */
export abstract class CapturedNoiseEffect extends NoiseEffect {
  /**
   * The power of the captured noise in each bin, a row for each channel of both sets of frames, and whether that row is
   * up to date.
   */
  private rows: usize;
  private rowLength: i32;
  private isUpToDate: StaticArray<bool>;

  /** With the indices of the parameters FFT Size and Precision Factor. */
  constructor(
    rate: f32,
    channels: i32,
    private sizeIndex: i32,
    private precisionIndex: i32,
  ) {
    super(rate, channels, minSize, maxSize);
    const rowLength = maxSize / 2 + 4;
    this.rowLength = rowLength;
    this.rows = allocateFloats(2 * channels * rowLength);
    this.isUpToDate = new StaticArray<bool>(2 * channels);
  }

  /** Writes the power that the captured noise of a channel has in each bin of `frames`. */
  protected abstract readNoise(out: usize, frames: OverlapAdd, channel: i32): void;

  protected frameSize(): i32 {
    return frameSizeFrom(this.setting(this.sizeIndex), minSize, maxSize);
  }

  protected overlap(): i32 {
    return overlapFor(this.setting(this.precisionIndex));
  }

  protected capturedNoise(frames: OverlapAdd, channel: i32): usize {
    const state = frames.firstState + channel;
    const row = pointerTo(this.rows, state * this.rowLength);
    if (!this.isUpToDate[state]) this.readNoise(row, frames, channel);
    this.isUpToDate[state] = true;
    return row;
  }

  protected onTableChanged(_slot: i32): void {
    this.isUpToDate.fill(false);
  }

  protected restartFrames(frames: OverlapAdd): void {
    super.restartFrames(frames);
    this.isUpToDate.fill(false, frames.firstState, frames.firstState + this.channels);
  }
}
