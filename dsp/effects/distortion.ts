import { LiveWaveshaper } from '../distortion/live-waveshaper';
import { drawnCurve, writeShape } from '../distortion/shapes';
import { clamp } from '../kit/clamp';
import { decibelsToGain } from '../kit/decibels';
import { FilterDesign } from '../kit/filter-design';
import { Sections } from '../kit/sections';
import { DryWetEffect } from './dry-wet-effect';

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

/**
 * Kind 90: a waveshaper with a transfer curve for each polarity, built in or drawn. `curveSmoothing` rounds the curves
 * towards soft saturation. The more `timeSmoothing`, the less they shape each wave, and the more they only set its
 * level, like a slow compressor.
 */
export class Distortion extends DryWetEffect {
  private shaper: LiveWaveshaper;
  private filter: Sections = new Sections(1);
  private design: FilterDesign;
  /** The settings that the curves were computed for. */
  private drawnChoices: i32 = -1;

  constructor(rate: f32, channels: i32) {
    super(rate, channels, latency);
    this.design = new FilterDesign(rate);
    this.shaper = new LiveWaveshaper(rate, channels, latency);
  }

  clear(): void {
    super.clear();
    this.filter.clear();
    this.shaper.clear();
  }

  protected onTableChanged(_slot: i32): void {
    this.drawnChoices = -1;
  }

  tune(frames: i32): void {
    this.updateCurves();
    const rampFrames = this.rampFrames;
    const gain = decibelsToGain(clamp(this.setting(drive), 0, 48));
    const smoothing = clamp(this.setting(timeSmoothing) / 100, 0, 1);
    this.shaper.tune(gain, smoothing, rampFrames);
    this.tuneFilter(rampFrames);
    const level = decibelsToGain(clamp(this.value(output), -24, 12));
    this.setMix(clamp(this.value(mix) / 100, 0, 1), level, frames);
  }

  protected renderWet(samples: usize, stride: usize, frames: i32): void {
    this.shaper.process(samples, stride, frames);
    this.filter.process(samples, this.channels > 1 ? samples + stride : samples, frames);
  }

  /** Computes the curves again if a setting has changed. */
  private updateCurves(): void {
    const lowerSlot = this.isOn(symmetric) ? 0 : 1;
    const smoothing = <i32>clamp(this.setting(curveSmoothing), 0, 100);
    const upper = this.shapeAt(positive);
    const lower = this.shapeAt(lowerSlot ? negative : positive);
    const choices = (smoothing << 16) + (lowerSlot << 8) + (upper << 4) + lower;
    if (choices == this.drawnChoices) return;
    this.drawnChoices = choices;
    const smoothingAmount = <f64>smoothing / 100;
    writeShape(this.shaper.upper, upper, smoothingAmount, this.table(0), this.tableLength(0));
    writeShape(this.shaper.lower, lower, smoothingAmount, this.table(lowerSlot), this.tableLength(lowerSlot));
    this.shaper.updateCurves();
  }

  private shapeAt(choice: i32): i32 {
    return <i32>clamp(this.setting(choice), 0, <f32>drawnCurve);
  }

  private tuneFilter(frames: i32): void {
    const section = this.filter.at(0);
    if (!this.isOn(filter)) return section.rampToBypass(frames);
    const frequency = clamp(this.setting(filterFrequency), 20, 20000);
    const q = clamp(this.setting(filterQ), 0.1, 10);
    const type = <i32>this.setting(filterType);
    if (type == 0) this.design.lowpass(section, frequency, q, frames);
    else if (type == 1) this.design.highpass(section, frequency, q, frames);
    else this.design.bandpass(section, frequency, q, frames);
  }
}
