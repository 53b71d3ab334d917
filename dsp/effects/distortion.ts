import { Shaper } from '../distortion/shaper';
import { drawnCurve, writeShape } from '../distortion/shapes';
import { TransferCurve } from '../distortion/transfer-curve';
import { decibelsToGain } from '../kit/decibels';
import { FilterDesign } from '../kit/filter-design';
import { within } from '../kit/range';
import { Sections } from '../kit/sections';
import { BlendEffect } from './blend-effect';

const drive = 0;
const positive = 1;
const negative = 2;
const symmetric = 3;
const curveSmoothing = 4;
const timeSmoothing = 5;
const filter = 6;
const filterType = 7;
const filterFrequency = 8;
const filterQ = 9;
const mix = 10;
const output = 11;

const latency: i32 = 27;

/** Kind 90: bends each half-wave by a curve of its own, built in or drawn. */
export class Distortion extends BlendEffect {
  private upper: TransferCurve = new TransferCurve();
  private lower: TransferCurve = new TransferCurve();
  private shapers: StaticArray<Shaper>;
  private filter: Sections = new Sections(1);
  private design: FilterDesign;
  /** What the curves were made for: the choices and how much they are smoothed. */
  private made: i32 = -1;
  private fading: bool = false;

  constructor(rate: f32, channels: i32) {
    super(rate, channels, latency);
    this.design = new FilterDesign(rate);
    this.shapers = new StaticArray<Shaper>(channels);
    for (let channel = 0; channel < channels; channel++) {
      this.shapers[channel] = new Shaper(latency, rate, this.upper, this.lower);
    }
  }

  clear(): void {
    super.clear();
    this.filter.clear();
    for (let channel = 0; channel < this.channels; channel++) this.shapers[channel].clear();
  }

  protected accept(_slot: i32): void {
    this.made = -1;
  }

  tune(frames: i32): void {
    this.tuneCurves(frames);
    const gain = decibelsToGain(within(this.value(drive), 0, 48));
    for (let channel = 0; channel < this.channels; channel++) {
      this.shapers[channel].slideTo(gain, frames);
      this.shapers[channel].smoothing = within(this.value(timeSmoothing) / 100, 0, 1);
    }
    this.tuneFilter(this.slideFrames);
    this.blend(
      within(this.value(mix) / 100, 0, 1),
      decibelsToGain(within(this.value(output), -24, 12)),
      frames,
    );
  }

  protected change(samples: usize, stride: usize, frames: i32): void {
    for (let channel = 0; channel < this.channels; channel++) {
      this.shapers[channel].process(samples + <usize>channel * stride, frames);
    }
    this.filter.process(samples, this.channels > 1 ? samples + stride : samples, frames);
  }

  /** Draws the curves anew when a choice has changed, and lets them fade in. */
  private tuneCurves(frames: i32): void {
    const smoothing = <i32>within(this.setting(curveSmoothing), 0, 100);
    const upper = <i32>within(this.setting(positive), 0, <f32>drawnCurve);
    const lower = this.isOn(symmetric) ? upper : <i32>within(this.setting(negative), 0, <f32>drawnCurve);
    const drawn = this.isOn(symmetric) ? 0 : 1;
    const wanted = (smoothing << 8) + (upper << 4) + lower + (drawn << 16);
    if (this.made != wanted) {
      this.made = wanted;
      this.fading = true;
      const share = <f64>smoothing / 100;
      writeShape(this.upper.targets, upper, share, this.table(0), this.tableLength(0));
      writeShape(this.lower.targets, lower, share, this.table(drawn), this.tableLength(drawn));
    }
    if (!this.fading) return;
    const rest = this.slideFrames;
    this.fading = rest > frames;
    const step: f32 = this.fading ? <f32>frames / <f32>rest : 1;
    this.upper.approach(step);
    this.lower.approach(step);
  }

  private tuneFilter(frames: i32): void {
    const section = this.filter.at(0);
    if (!this.isOn(filter)) return section.glideToRest(frames);
    const frequency = within(this.setting(filterFrequency), 20, 20000);
    const q = within(this.setting(filterQ), 0.1, 10);
    const type = <i32>this.setting(filterType);
    if (type == 0) this.design.lowpass(section, frequency, q, frames);
    else if (type == 1) this.design.highpass(section, frequency, q, frames);
    else this.design.bandpass(section, frequency, q, frames);
  }
}
