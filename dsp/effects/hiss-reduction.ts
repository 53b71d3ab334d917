import { interpolateCurve } from '../kit/curve';
import { decibelsToGains } from '../kit/decibels';
import { copyFloats, pointerTo } from '../kit/floats';
import { OverlapAdd } from '../kit/overlap-add';
import { SpectralGate } from '../noise/spectral-gate';
import { CapturedNoiseEffect } from './captured-noise-effect';
import { decaySeconds } from './noise-effect';

const noiseFloor = 0;
const reduceBy = 1;
const decay = 2;
const precision = 3;
const transition = 4;
const fftSize = 5;
const hissOnly = 6;

/** The frame size that the levels of captured floors refer to. */
const capturedSize: f32 = 4096;
/** The level above the floor, in dB, around which bins open. The dialog draws its line there. */
const margin: f32 = 4;
const noiseQuantile: f32 = 0.15;

/** Kind 131: attenuates hiss below the captured floor of each channel, or below one that it estimates by itself. */
export class HissReduction extends CapturedNoiseEffect {
  constructor(rate: f32, channels: i32) {
    super(rate, channels, fftSize, precision);
  }

  protected estimateNoise(frames: OverlapAdd, channel: i32): void {
    if (this.tableLength(min(channel, 1)) < 2) this.trackNoise(frames, channel, noiseQuantile, 0);
    else copyFloats(this.noise, this.capturedNoise(frames, channel), frames.bins);
  }

  protected readNoise(out: usize, frames: OverlapAdd, channel: i32): void {
    const slot = min(channel, 1);
    const points = this.table(slot);
    interpolateCurve(
      out,
      frames.bins,
      this.rate / <f32>frames.size,
      points,
      this.tableLength(slot) / 2,
      true,
    );
    // In longer windows, each bin contains less of the noise.
    const density = f32x4.splat(<f32>(10 * Math.log10(capturedSize / <f32>frames.synthesisLength)));
    const two = f32x4.splat(2);
    for (let at = out, end = pointerTo(out, frames.bins); at < end; at += 16) {
      v128.store(at, decibelsToGains(f32x4.mul(two, f32x4.add(v128.load(at), density))));
    }
  }

  protected setGate(gate: SpectralGate, frames: OverlapAdd): void {
    gate.depth = this.value(reduceBy);
    gate.maxClosing = this.closingStep(frames, decaySeconds(this.value(decay)));
    this.openAround(gate, margin + this.value(noiseFloor), this.value(transition));
  }

  protected removedAmount(): f32 {
    return this.value(hissOnly);
  }
}
