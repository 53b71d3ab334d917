import { clamp } from '../kit/clamp';
import { FilterEffect } from './filter-effect';

const masterGain = 0;
const constantWidth = 1;
const highPass = 2;
const lowShelf = 5;
const firstBell = 9;
const highShelf = 29;
const lowPass = 33;
const ultraQuiet = 36;

/** Every band begins with its switch and its frequency. */
const frequency = 1;
const slope = 2;
const gain = 2;
const q = 3;

const bells = 5;
/** The sections of a filter of order 8. */
const slopeSections = 4;

/** Kind 10: a high-pass, a low shelf, five bells, a high shelf, a low-pass and a gain. */
export class ParametricEq extends FilterEffect {
  constructor(rate: f32, channels: i32) {
    super(rate, channels, 2 * slopeSections + 2 + bells);
  }

  tune(step: i32): void {
    this.level.rampToDecibels(clamp(this.value(masterGain), -80, 40), step);
    this.pauseExpander.rampTo(clamp(this.value(ultraQuiet), 0, 1), step);
    const frames = this.rampFrames;
    this.tuneSlope(0, highPass, true, frames);
    this.tuneSlope(slopeSections, lowPass, false, frames);
    let section = 2 * slopeSections;
    this.tuneBand(section++, lowShelf, step);
    this.tuneBand(section++, highShelf, step);
    for (let i = 0; i < bells; i++) this.tuneBand(section++, firstBell + 4 * i, step);
  }

  private tuneSlope(first: i32, band: i32, high: bool, frames: i32): void {
    const edge = clamp(this.setting(band + frequency), 10, 20000);
    const order = this.isOn(band) ? <i32>clamp(this.setting(band + slope), 1, 8) : 0;
    this.design.butterworth(this.sections, first, edge, order, high, frames);
    for (let i = (order + 1) >> 1; i < slopeSections; i++) {
      this.sections.at(first + i).rampToBypass(frames);
    }
  }

  private tuneBand(index: i32, band: i32, frames: i32): void {
    const section = this.sections.at(index);
    const center = clamp(this.value(band + frequency), 10, 20000);
    const level = clamp(this.value(band), 0, 1) * clamp(this.value(band + gain), -48, 48);
    const sharpness = clamp(this.value(band + q), 0.1, 100);
    if (band == lowShelf) this.design.lowShelf(section, center, sharpness, level, frames);
    else if (band == highShelf) this.design.highShelf(section, center, sharpness, level, frames);
    else if (this.isOn(constantWidth)) this.design.bell(section, center, sharpness, level, frames);
    else this.design.constantQBell(section, center, sharpness, level, frames);
  }
}
