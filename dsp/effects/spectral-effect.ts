import { pointerTo } from '../kit/floats';
import { Handover, handoverPiece } from '../kit/handover';
import { makeTransforms, OverlapAdd, SpectralChange } from '../kit/overlap-add';
import { Effect } from './effect';

/**
 * An effect that changes spectra. Two sets of frames take turns: when a parameter asks for another size, the new one
 * fills up unheard and then fades in. What a kernel remembers from frame to frame it keeps for each lane: a channel
 * of one of the two sets.
 */
export abstract class SpectralEffect extends Effect implements SpectralChange {
  private heard: OverlapAdd;
  private next: OverlapAdd;
  private handover: Handover;
  private restarted: bool = true;

  constructor(rate: f32, channels: i32, smallest: i32, largest: i32, parts: i32 = 1) {
    super(rate, channels);
    this.handover = new Handover(channels, rate);
    const transforms = makeTransforms(smallest, largest);
    this.heard = new OverlapAdd(transforms, channels, parts);
    this.next = new OverlapAdd(transforms, channels, parts);
    this.next.firstLane = channels;
  }

  /** Samples in a frame, which is how far the output lags behind. */
  protected abstract frameSize(): i32;

  /** How many frames lie over each sample. */
  protected overlap(): i32 {
    return 4;
  }

  /** Forgets what the lanes of `frames` remember; their size and overlap are new. */
  protected abstract restartFrames(frames: OverlapAdd): void;

  abstract changeSpectra(frames: OverlapAdd, part: i32): void;

  latency(): i32 {
    return this.frameSize();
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
        this.restart(this.next);
        this.handover.begin(this.next.size);
      }
      const count = this.handover.underway ? min(frames, handoverPiece) : frames;
      if (this.handover.underway) this.handOver(samples, stride, count);
      else this.heard.process(samples, stride, count, this);
      samples = pointerTo(samples, count);
      frames -= count;
    }
  }

  private handOver(samples: usize, stride: usize, count: i32): void {
    const copy = this.handover.copy(samples, stride, count);
    this.heard.process(samples, stride, count, this);
    this.next.process(copy, this.handover.copyStride, count, this);
    if (!this.handover.mix(samples, stride, count)) return;
    const heard = this.heard;
    this.heard = this.next;
    this.next = heard;
  }

  private restart(frames: OverlapAdd): void {
    frames.restart(this.frameSize(), this.overlap());
    this.restartFrames(frames);
  }

  private isSetUp(frames: OverlapAdd): bool {
    return frames.size == this.frameSize() && frames.hop * this.overlap() == frames.span;
  }
}

/** A transform's size as the definitions round it: up to a power of two, within limits. */
export function frameSizeFrom(value: f32, smallest: i32, largest: i32): i32 {
  const size = <i32>min<f32>(<f32>largest, max<f32>(1, nearest(value)));
  return min(largest, max(smallest, size <= 1 ? 1 : 1 << (32 - clz(size - 1))));
}
