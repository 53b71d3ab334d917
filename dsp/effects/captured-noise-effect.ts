import { pointerTo } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { OverlapAdd } from '../kit/overlap-add';
import { frameSizeFrom } from './crossfaded-effect';
import { NoiseEffect, overlapFor } from './noise-effect';

const smallest = 256;
const largest = 16384;

/** An effect that attenuates previously measured noise. The measurement is converted once for each frame size. */
export abstract class CapturedNoiseEffect extends NoiseEffect {
  /** The power of the captured noise in each bin, a row for every lane, and whether that row is up to date. */
  private rows: usize;
  private rowLength: i32;
  private known: StaticArray<bool>;

  /** With the indices of the parameters FFT Size and Precision Factor. */
  constructor(
    rate: f32,
    channels: i32,
    private sizeIndex: i32,
    private precisionIndex: i32,
  ) {
    super(rate, channels, smallest, largest);
    const rowLength = largest / 2 + 4;
    this.rowLength = rowLength;
    this.rows = allocateFloats(2 * channels * rowLength);
    this.known = new StaticArray<bool>(2 * channels);
  }

  /** Writes the power that the captured noise of a channel has in each bin of `frames`. */
  protected abstract readNoise(out: usize, frames: OverlapAdd, channel: i32): void;

  protected frameSize(): i32 {
    return frameSizeFrom(this.setting(this.sizeIndex), smallest, largest);
  }

  protected overlap(): i32 {
    return overlapFor(this.setting(this.precisionIndex));
  }

  protected capturedNoise(frames: OverlapAdd, channel: i32): usize {
    const lane = frames.firstLane + channel;
    const row = pointerTo(this.rows, lane * this.rowLength);
    if (!this.known[lane]) this.readNoise(row, frames, channel);
    this.known[lane] = true;
    return row;
  }

  protected onTableChanged(_slot: i32): void {
    this.known.fill(false);
  }

  protected restartFrames(frames: OverlapAdd): void {
    super.restartFrames(frames);
    this.known.fill(false, frames.firstLane, frames.firstLane + this.channels);
  }
}
