import { interpolateCurve } from '../kit/curve';
import { decibelsToGains } from '../kit/decibels';
import { clearFloats, pointerTo } from '../kit/floats';
import { Gain } from '../kit/gain';
import { CurveEffect } from './curve-effect';

const fftSize = 0;
const scale = 1;
const gain = 2;
const spline = 4;

/** Kind 16: a linear-phase filter with a drawn frequency response. */
export class FftFilter extends CurveEffect {
  private output: Gain = new Gain();

  constructor(rate: f32, channels: i32) {
    super(rate, channels, fftSize, 256, 32768, 0);
  }

  protected variant(): i32 {
    return this.isLogarithmic() ? 1 : 0;
  }

  tune(frames: i32): void {
    super.tune(frames);
    this.output.rampToDecibels(this.value(gain), frames);
  }

  writeResponse(re: usize, im: usize, bins: i32, hertzPerBin: f32): void {
    interpolateCurve(re, bins, hertzPerBin, this.table(0), this.tableLength(0) / 2, this.isLogarithmic());
    for (let at = re, end = pointerTo(re, bins); at < end; at += 16) {
      v128.store(at, decibelsToGains(v128.load(at)));
    }
    clearFloats(im, bins);
  }

  filters(_channel: i32): bool {
    return true;
  }

  /** A spline arrives as many points with logarithmic spacing. */
  private isLogarithmic(): bool {
    return this.isOn(spline) || !this.isOn(scale);
  }

  render(samples: usize, stride: usize, frames: i32): void {
    super.render(samples, stride, frames);
    this.output.applyToChannels(samples, stride, this.channels, frames);
  }
}
