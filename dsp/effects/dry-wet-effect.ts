import { addFloats, copyFloats, pointerTo } from '../kit/floats';
import { Gain } from '../kit/gain';
import { History } from '../kit/history';
import { allocateFloats } from '../kit/memory';
import { Effect } from './effect';

/** The largest block that is processed at a time. */
export const maxWetFrames: i32 = 128;

/** An effect that mixes the dry sound with a wet copy of the same latency. */
export abstract class DryWetEffect extends Effect {
  private delays: StaticArray<History>;
  private dry: Gain = new Gain();
  private wet: Gain = new Gain();
  private wetSamples: usize;

  constructor(
    rate: f32,
    channels: i32,
    private wetLatency: i32,
  ) {
    super(rate, channels);
    this.delays = new StaticArray<History>(channels);
    for (let channel = 0; channel < channels; channel++)
      this.delays[channel] = new History(wetLatency, maxWetFrames);
    this.wetSamples = allocateFloats(channels * maxWetFrames);
  }

  /** Renders up to 128 frames of the wet copy in place, with the latency that the constructor was given. */
  protected abstract renderWet(samples: usize, stride: usize, frames: i32): void;

  latency(): i32 {
    return this.wetLatency;
  }

  clear(): void {
    for (let channel = 0; channel < this.channels; channel++) this.delays[channel].clear();
  }

  /** Sets the share of the wet copy, and the level of the mix. */
  protected setMix(wetAmount: f32, level: f32, frames: i32): void {
    this.dry.rampTo((1 - wetAmount) * level, frames);
    this.wet.rampTo(wetAmount * level, frames);
  }

  render(samples: usize, stride: usize, frames: i32): void {
    const copyStride = pointerTo(0, maxWetFrames);
    while (frames > 0) {
      const count = min(frames, maxWetFrames);
      for (let channel = 0; channel < this.channels; channel++) {
        const channelSamples = samples + <usize>channel * stride;
        const latest = this.delays[channel].advance(count);
        copyFloats(latest, channelSamples, count);
        copyFloats(this.wetSamples + <usize>channel * copyStride, channelSamples, count);
        copyFloats(channelSamples, latest - pointerTo(0, this.wetLatency), count);
      }
      this.renderWet(this.wetSamples, copyStride, count);
      this.dry.applyToChannels(samples, stride, this.channels, count);
      this.wet.applyToChannels(this.wetSamples, copyStride, this.channels, count);
      for (let channel: usize = 0; channel < <usize>this.channels; channel++) {
        addFloats(samples + channel * stride, this.wetSamples + channel * copyStride, count);
      }
      samples = pointerTo(samples, count);
      frames -= count;
    }
  }
}
