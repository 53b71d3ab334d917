import { Gain } from '../kit/gain';
import { allocateFloats } from '../kit/memory';
import { OverlapAdd } from '../kit/overlap-add';
import { SpectralGate } from '../noise/spectral-gate';
import { NoiseEffect } from './noise-effect';

const amount = 0;
const focus = 1;
const gain = 2;
const noiseOnly = 3;

const size = 2048;
const fullDepth: f32 = 40;
/**
 * The quantile for the noise floor: only noise sounds in about a third of a recording, half of that below its median.
 */
const noiseQuantile: f32 = 0.15;

/** Kind 132: estimates the noise by itself and attenuates it, by 40 dB at the full amount. */
export class DeNoise extends NoiseEffect {
  private output: Gain = new Gain();

  constructor(rate: f32, channels: i32) {
    super(rate, channels, size, size);
  }

  protected frameSize(): i32 {
    return size;
  }

  tune(frames: i32): void {
    this.output.rampToDecibels(this.value(gain), frames);
  }

  protected estimateNoise(frames: OverlapAdd, channel: i32): void {
    this.trackNoise(frames, channel, noiseQuantile, 0);
  }

  protected setGate(gate: SpectralGate, frames: OverlapAdd): void {
    gate.depth = (this.value(amount) / 100) * fullDepth;
    gate.maxClosing = this.closingStep(frames, 0.3);
    gate.setRange(<i32>this.setting(focus), this.rate / <f32>size);
  }

  protected removedAmount(): f32 {
    return this.value(noiseOnly);
  }

  render(samples: usize, stride: usize, frames: i32): void {
    super.render(samples, stride, frames);
    this.output.applyToChannels(samples, stride, this.channels, frames);
  }
}
