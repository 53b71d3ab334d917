import { addFloats, copyFloats, pointerTo } from '../kit/floats';
import { History } from '../kit/history';
import { allocateFloats } from '../kit/memory';
import { OffsetRemover } from '../kit/offset-remover';
import { Oversampler, oversampledPiece, oversampling } from '../kit/oversampler';
import { Bender } from './bender';
import { TransferCurve } from './transfer-curve';

/**
 * Distorts any number of channels by two curves, one for each half-wave, at eight times their sample rate.
 */
export class Waveshaper {
  private upper: TransferCurve = new TransferCurve();
  private lower: TransferCurve = new TransferCurve();
  private benders: StaticArray<Bender>;
  private oversamplers: StaticArray<Oversampler>;
  private delays: StaticArray<History>;
  /**
   * Removes the DC offset that asymmetric curves produce, and also symmetric ones with asymmetric waves, such as
   * voices.
   */
  private offsets: StaticArray<OffsetRemover>;
  private change: usize = allocateFloats(oversampledPiece + 4);
  private drive: f32 = 1;
  private slope: f32 = 0;
  private wantedDrive: f32 = 1;
  private wantedSmoothing: f32 = 0;

  /** Lags by `latency` frames, which must be odd. */
  constructor(
    rate: f32,
    private channels: i32,
    private latency: i32,
  ) {
    this.benders = new StaticArray<Bender>(channels);
    this.oversamplers = new StaticArray<Oversampler>(channels);
    this.delays = new StaticArray<History>(channels);
    this.offsets = new StaticArray<OffsetRemover>(channels);
    for (let channel = 0; channel < channels; channel++) {
      this.benders[channel] = new Bender(rate * <f32>oversampling, this.upper, this.lower);
      this.oversamplers[channel] = new Oversampler(latency, 1);
      this.delays[channel] = new History(latency, oversampledPiece);
      this.offsets[channel] = new OffsetRemover(rate);
    }
  }

  /** Starts over from silence with new curves: rows with an output for each level. */
  restart(upper: usize, lower: usize): void {
    this.upper.draw(upper);
    this.lower.draw(lower);
    for (let channel = 0; channel < this.channels; channel++) {
      this.benders[channel].clear();
      this.oversamplers[channel].clear();
      this.delays[channel].clear();
      this.offsets[channel].clear();
    }
  }

  /**
   * Sets the factor on what comes in. `smoothing` goes from 0, where the curves bend every wave, to 1, where they set
   * the level as a slow compressor does and waves keep their shape.
   */
  aim(drive: f32, smoothing: f32): void {
    this.wantedDrive = drive;
    this.wantedSmoothing = smoothing;
  }

  /** Gets to what was set in `frames` frames, or at once when that is 0. */
  slide(frames: i32): void {
    if (frames == 0) this.drive = this.wantedDrive;
    this.slope = frames > 0 ? (this.wantedDrive - this.drive) / <f32>(frames * oversampling) : 0;
    for (let channel = 0; channel < this.channels; channel++) {
      this.benders[channel].smooth(this.wantedSmoothing, frames * oversampling);
    }
  }

  /** Changes any number of frames in place. */
  process(samples: usize, stride: usize, frames: i32): void {
    for (; frames > 0; frames -= oversampledPiece) {
      const count = min(frames, oversampledPiece);
      for (let channel = 0; channel < this.channels; channel++) {
        this.bend(channel, samples + <usize>channel * stride, count);
      }
      this.drive += this.slope * <f32>(oversampling * count);
      samples = pointerTo(samples, count);
    }
  }

  /** Only what the curves add goes the way down to the old rate; the sound itself waits for it unchanged. */
  private bend(channel: i32, samples: usize, count: i32): void {
    const latest = this.delays[channel].advance(count);
    copyFloats(latest, samples, count);
    const oversampler = this.oversamplers[channel];
    const fine = oversampler.raise(samples, count);
    this.benders[channel].process(fine, oversampling * count, this.drive, this.slope);
    oversampler.lower(this.change, count);
    copyFloats(samples, latest - pointerTo(0, this.latency), count);
    this.offsets[channel].apply(this.change, samples, count);
    addFloats(samples, this.change, count);
  }
}
