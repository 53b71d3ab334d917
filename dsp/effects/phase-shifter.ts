import { interpolateCurve } from '../kit/curve';
import { floatAt, setFloat } from '../kit/floats';
import { CurveEffect } from './curve-effect';

const channelChoice = 0;
const fftSize = 1;
const scale = 2;

const bothChannels = 2;

/** Kind 112: an all-pass whose phase shift over frequency is a drawn curve. */
export class PhaseShifter extends CurveEffect {
  constructor(rate: f32, channels: i32) {
    super(rate, channels, fftSize, 256, 16384, 0.5);
  }

  protected variant(): i32 {
    return <i32>this.setting(channelChoice) * 2 + (this.isOn(scale) ? 1 : 0);
  }

  writeResponse(re: usize, im: usize, bins: i32, hertzPerBin: f32): void {
    interpolateCurve(re, bins, hertzPerBin, this.table(0), this.tableLength(0) / 2, !this.isOn(scale));
    for (let bin = 0; bin < bins; bin++) {
      const angle = (floatAt(re, bin) * Math.PI) / 180;
      setFloat(re, bin, <f32>Math.cos(angle));
      setFloat(im, bin, <f32>Math.sin(angle));
    }
  }

  filters(channel: i32): bool {
    const choice = <i32>this.setting(channelChoice);
    return choice == bothChannels || choice == min(channel, 1);
  }
}
