import { clamp } from '../kit/clamp';
import { FilterEffect } from './filter-effect';

const masterGain = 0;
const width = 1;
const fixGains = 2;
const firstNotch = 3;
const ultraQuiet = 21;

/** The parameters of each notch, counted from its switch. */
const frequency = 1;
const gain = 2;

const notches = 6;

/** Kind 14: up to six notches. */
export class NotchFilter extends FilterEffect {
  constructor(rate: f32, channels: i32) {
    super(rate, channels, notches);
  }

  tune(step: i32): void {
    this.level.rampToDecibels(clamp(this.value(masterGain), -24, 24), step);
    this.pauseExpander.rampTo(clamp(this.value(ultraQuiet), 0, 1), step);
    for (let i = 0; i < notches; i++) {
      const notch = firstNotch + 3 * i;
      const section = this.sections.at(i);
      const depth = this.setting(gain + (this.isOn(fixGains) ? firstNotch : notch));
      const center = clamp(this.setting(notch + frequency), 10, 20000);
      if (!this.isOn(notch)) section.rampToBypass(this.rampFrames);
      else this.design.notch(section, center, this.q(), clamp(depth, -90, 0), this.rampFrames);
    }
  }

  private q(): f64 {
    switch (<i32>this.setting(width)) {
      case 0:
        return 60;
      case 2:
        return 8;
      case 3:
        return 3;
      default:
        return 20;
    }
  }
}
