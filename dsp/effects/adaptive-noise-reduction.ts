import { OverlapAdd } from '../kit/overlap-add';
import { SpectralGate } from '../noise/spectral-gate';
import { frameSizeFrom } from './crossfaded-effect';
import { NoiseEffect } from './noise-effect';

const reduceBy = 0;
const noisiness = 1;
const noiseFloor = 2;
const threshold = 3;
const decay = 4;
const broadband = 5;
const fftSize = 6;
const highQuality = 7;

const minSize = 256;
const maxSize = 8192;
const transition: f32 = 6;

/**
 * Kind 134: estimates the noise floor during playback, and attenuates what stays close to it.
 *
 * Noisiness is the share of the time in which only noise sounds: the more, the higher the quantile that counts as the
 * floor. Broadband Preservation keeps everything within so many Hz of a component that is kept. High quality doubles
 * the overlap and smooths the attenuation.
 */
export class AdaptiveNoiseReduction extends NoiseEffect {
  constructor(rate: f32, channels: i32) {
    super(rate, channels, minSize, maxSize);
  }

  protected frameSize(): i32 {
    return frameSizeFrom(this.setting(fftSize), minSize, maxSize);
  }

  protected overlap(): i32 {
    return this.isOn(highQuality) ? 8 : 4;
  }

  protected estimateNoise(frames: OverlapAdd, channel: i32): void {
    // While only noise sounds, its level is below its median for half of the time.
    const quantile = min<f32>(0.5, max<f32>(0.02, this.value(noisiness) / 200));
    this.trackNoise(frames, channel, quantile, this.value(noiseFloor));
  }

  protected setGate(gate: SpectralGate, frames: OverlapAdd): void {
    gate.depth = this.value(reduceBy);
    gate.transition = transition;
    gate.threshold = this.value(threshold) - transition / 2;
    gate.maxClosing = this.closingStep(frames, this.value(decay) / 1000);
    gate.skirt = (this.value(broadband) * <f32>frames.size) / this.rate;
    gate.smoothing = this.isOn(highQuality) ? 1 : 0;
  }
}
