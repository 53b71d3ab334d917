import { addFloats, copyFloats, pointerTo } from '../kit/floats';
import { Gain } from '../kit/gain';
import { History } from '../kit/history';
import { allocateFloats } from '../kit/memory';
import { Effect } from './effect';

/** Frames that are processed at a time. */
export const blendPiece: i32 = 128;

/** An effect that mixes the dry sound with a wet copy of the same latency. */
export abstract class BlendEffect extends Effect {
  private delays: StaticArray<History>;
  private dry: Gain = new Gain();
  private wet: Gain = new Gain();
  private copies: usize;

  constructor(
    rate: f32,
    channels: i32,
    private lag: i32,
  ) {
    super(rate, channels);
    this.delays = new StaticArray<History>(channels);
    for (let channel = 0; channel < channels; channel++) this.delays[channel] = new History(lag, blendPiece);
    this.copies = allocateFloats(channels * blendPiece);
  }

  /** Makes the wet copy: processes up to 128 frames in place, with the latency that the constructor was given. */
  protected abstract change(samples: usize, stride: usize, frames: i32): void;

  latency(): i32 {
    return this.lag;
  }

  clear(): void {
    for (let channel = 0; channel < this.channels; channel++) this.delays[channel].clear();
  }

  /** Sets the share of the wet copy, and the level of both. */
  protected blend(share: f32, level: f32, frames: i32): void {
    this.dry.rampTo((1 - share) * level, frames);
    this.wet.rampTo(share * level, frames);
  }

  render(samples: usize, stride: usize, frames: i32): void {
    const copyStride = pointerTo(0, blendPiece);
    while (frames > 0) {
      const count = min(frames, blendPiece);
      for (let channel = 0; channel < this.channels; channel++) {
        const own = samples + <usize>channel * stride;
        const latest = this.delays[channel].advance(count);
        copyFloats(latest, own, count);
        copyFloats(this.copies + <usize>channel * copyStride, own, count);
        copyFloats(own, latest - pointerTo(0, this.lag), count);
      }
      this.change(this.copies, copyStride, count);
      this.dry.applyToChannels(samples, stride, this.channels, count);
      this.wet.applyToChannels(this.copies, copyStride, this.channels, count);
      for (let channel: usize = 0; channel < <usize>this.channels; channel++) {
        addFloats(samples + channel * stride, this.copies + channel * copyStride, count);
      }
      samples = pointerTo(samples, count);
      frames -= count;
    }
  }
}
