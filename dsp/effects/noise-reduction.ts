import { clearFloats, copyFloats } from '../kit/floats';
import { OverlapAdd } from '../kit/overlap-add';
import { isNoisePrint, NoisePrintReader } from '../noise/noise-print';
import { SpectralGate } from '../noise/spectral-gate';
import { CapturedNoiseEffect } from './captured-noise-effect';
import { decaySeconds } from './noise-effect';

const reduction = 0;
const reduceBy = 1;
const decay = 2;
const smoothing = 3;
const precision = 4;
const transition = 5;
const fftSize = 6;
const noiseOnly = 7;

/**
 * Kind 135: attenuates the noise of a noise print. Noise Reduction scales Reduce By, and raises the level from which
 * on bins open. Without a print, the sound is unchanged.
 */
export class NoiseReduction extends CapturedNoiseEffect {
  private reader: NoisePrintReader = new NoisePrintReader();

  constructor(rate: f32, channels: i32) {
    super(rate, channels, fftSize, precision);
  }

  protected estimateNoise(frames: OverlapAdd, channel: i32): void {
    if (this.hasPrint()) copyFloats(this.noise, this.capturedNoise(frames, channel), frames.bins);
    else clearFloats(this.noise, frames.bins);
  }

  protected readNoise(out: usize, frames: OverlapAdd, channel: i32): void {
    this.reader.write(out, frames, this.rate, this.table(0), channel);
  }

  protected setGate(gate: SpectralGate, frames: OverlapAdd): void {
    const strength = this.value(reduction) / 100;
    gate.depth = this.hasPrint() ? strength * this.value(reduceBy) : 0;
    gate.smoothing = <i32>this.setting(smoothing);
    gate.maxClosing = this.closingStep(frames, decaySeconds(this.value(decay)));
    this.openAround(gate, 6 * strength, this.value(transition));
  }

  protected removedAmount(): f32 {
    return this.value(noiseOnly);
  }

  private hasPrint(): bool {
    return isNoisePrint(this.table(0), this.tableLength(0));
  }
}
