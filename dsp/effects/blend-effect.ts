import { addFloats, copyFloats, pointerTo } from '../kit/floats';
import { Gain } from '../kit/gain';
import { History } from '../kit/history';
import { allocateFloats } from '../kit/memory';
import { Effect } from './effect';

const piece: i32 = 128;

/** An effect that mixes the sound with a changed copy, both equally late. */
export abstract class BlendEffect extends Effect {
  private delays: StaticArray<History>;
  private dry: StaticArray<Gain>;
  private wet: StaticArray<Gain>;
  private copies: usize;

  constructor(
    rate: f32,
    channels: i32,
    private lag: i32,
  ) {
    super(rate, channels);
    this.delays = new StaticArray<History>(channels);
    this.dry = new StaticArray<Gain>(channels);
    this.wet = new StaticArray<Gain>(channels);
    for (let channel = 0; channel < channels; channel++) {
      this.delays[channel] = new History(lag, piece);
      this.dry[channel] = new Gain();
      this.wet[channel] = new Gain();
    }
    this.copies = allocateFloats(channels * piece);
  }

  /** Changes up to 128 frames in place, and lets them lag by as much as the constructor was told. */
  protected abstract change(samples: usize, stride: usize, frames: i32): void;

  latency(): i32 {
    return this.lag;
  }

  clear(): void {
    for (let channel = 0; channel < this.channels; channel++) this.delays[channel].clear();
  }

  /** Sets which part of the sound is the changed copy, and how loud both are. */
  protected blend(share: f32, level: f32, frames: i32): void {
    for (let channel = 0; channel < this.channels; channel++) {
      this.dry[channel].slideTo((1 - share) * level, frames);
      this.wet[channel].slideTo(share * level, frames);
    }
  }

  render(samples: usize, stride: usize, frames: i32): void {
    const copyStride = pointerTo(0, piece);
    while (frames > 0) {
      const count = min(frames, piece);
      for (let channel = 0; channel < this.channels; channel++) {
        const own = samples + <usize>channel * stride;
        const latest = this.delays[channel].advance(count);
        copyFloats(latest, own, count);
        copyFloats(this.copies + <usize>channel * copyStride, own, count);
        copyFloats(own, latest - pointerTo(0, this.lag), count);
      }
      this.change(this.copies, copyStride, count);
      for (let channel = 0; channel < this.channels; channel++) {
        const own = samples + <usize>channel * stride;
        const copy = this.copies + <usize>channel * copyStride;
        this.dry[channel].apply(own, count);
        this.wet[channel].apply(copy, count);
        addFloats(own, copy, count);
      }
      samples = pointerTo(samples, count);
      frames -= count;
    }
  }
}
