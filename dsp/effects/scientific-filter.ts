import { bessel, chebyshev, Prototype } from '../kit/prototype';
import { within } from '../kit/range';
import { Section } from '../kit/sections';
import { FilterEffect } from './filter-effect';

const type = 0;
const mode = 1;
const order = 2;
const cutoff = 3;
const highCutoff = 4;
const ripple = 5;
const masterGain = 6;

const highPass = 1;
const bandPass = 2;
const bandStop = 3;

/** A band takes a section for every order. */
const mostSections = 8;

/** Kind 15: Butterworth, Chebyshev and Bessel filters. */
export class ScientificFilter extends FilterEffect {
  private prototype: Prototype = new Prototype();
  /** The analog frequencies of the edges. */
  private low: f64 = 1;
  private high: f64 = 1;
  private nextSection: i32 = 0;

  constructor(rate: f32, channels: i32) {
    super(rate, channels, mostSections);
  }

  tune(step: i32): void {
    this.slideGain(within(this.value(masterGain), -50, 50), step);
    const family = <i32>within(this.setting(type), 0, <f32>bessel);
    const kind = <i32>within(this.setting(mode), 0, <f32>bandStop);
    const steepness = <i32>Math.round(within(this.setting(order), 1, 8));
    const dip = within(this.setting(ripple), 0.01, 6);
    const edge: f64 = within(this.setting(cutoff), 10, 20000);
    const other: f64 = within(this.setting(highCutoff), 10, 20000);
    this.low = this.prewarp(kind >= bandPass ? min(edge, other) : edge);
    this.high = max(this.prewarp(max(other, 1.01 * edge)), 1.001 * this.low);
    this.nextSection = 0;
    this.prototype.set(family, steepness, dip);
    // An even Chebyshev filter stands at the bottom of its ripple where others pass all.
    let gain = family == chebyshev && !(steepness & 1) ? Math.pow(10, -dip / 20) : 1;
    for (let i = 0; i < this.prototype.count; i++) {
      this.prototype.pick(i);
      if (kind >= bandPass) this.addBand(kind == bandPass, gain);
      else this.addEdge(kind == highPass, gain);
      gain = 1;
    }
    while (this.nextSection < mostSections) this.next().glideToRest(this.slideFrames);
  }

  private addEdge(passesHigh: bool, gain: f64): void {
    const re = this.prototype.re;
    const im = this.prototype.im;
    const radius = Math.sqrt(re * re + im * im);
    const damping = (-2 * re) / radius;
    // A single pole gets a partner, which a zero in the same place takes back.
    const zero: f64 = im == 0 ? 1 : 0;
    const frames = this.slideFrames;
    if (passesHigh) {
      this.next().glideTo(this.low / radius, damping, gain, gain * (zero - damping), -gain, frames);
    } else {
      this.next().glideTo(this.low * radius, damping, 0, gain * zero, gain, frames);
    }
  }

  /** Each pole of the low-pass becomes two, one on each side of the band's centre. */
  private addBand(passes: bool, gain: f64): void {
    const re = this.prototype.re;
    const im = this.prototype.im;
    const width = this.high - this.low;
    const center = this.low * this.high;
    const scale = passes ? width : width / (re * re + im * im);
    const sumRe = scale * re;
    const sumIm = passes ? scale * im : -scale * im;
    if (im == 0) return this.addPair(passes, Math.sqrt(center), -sumRe / Math.sqrt(center), gain);
    // The poles are half of the sum, plus and minus half the root of this.
    const squareRe = sumRe * sumRe - sumIm * sumIm - 4 * center;
    const squareIm = 2 * sumRe * sumIm;
    const size = Math.sqrt(squareRe * squareRe + squareIm * squareIm);
    const rootRe = Math.sqrt(max(0, (size + squareRe) / 2));
    const rootIm = (squareIm < 0 ? -1 : 1) * Math.sqrt(max(0, (size - squareRe) / 2));
    this.addPole(passes, (sumRe + rootRe) / 2, (sumIm + rootIm) / 2, gain);
    this.addPole(passes, (sumRe - rootRe) / 2, (sumIm - rootIm) / 2, 1);
  }

  private addPole(passes: bool, re: f64, im: f64, gain: f64): void {
    const edge = Math.sqrt(re * re + im * im);
    this.addPair(passes, edge, (-2 * re) / edge, gain);
  }

  private addPair(passes: bool, edge: f64, damping: f64, gain: f64): void {
    const center = (this.low * this.high) / (edge * edge);
    const frames = this.slideFrames;
    if (!passes) return this.next().glideTo(edge, damping, gain, -gain * damping, gain * (center - 1), frames);
    // 0 dB at the band's centre.
    const band = Math.sqrt(((1 - center) * (1 - center)) / center + damping * damping);
    this.next().glideTo(edge, damping, 0, gain * band, 0, frames);
  }

  private prewarp(frequency: f64): f64 {
    return Math.tan((Math.PI * min(0.49 * this.rate, frequency)) / this.rate);
  }

  private next(): Section {
    return this.sections.at(this.nextSection++);
  }
}
