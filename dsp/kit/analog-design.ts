import { AnalogPrototype, bessel, chebyshev } from './analog-prototype';
import { clamp } from './clamp';
import { Section, Sections } from './sections';

const highPass = 1;
export const bandPass = 2;
const bandStop = 3;

/** The number of sections that a filter can need: one per order for a band-pass or band-stop of order 8. */
export const maxSections = 8;

/** Designs IIR filters from the classic analog prototypes: low-pass, high-pass, band-pass and band-stop. */
export class AnalogDesign {
  private prototype: AnalogPrototype = new AnalogPrototype();
  /** The prewarped frequencies of the edges. */
  private low: f64 = 1;
  private high: f64 = 1;
  private used: i32 = 0;

  constructor(
    private rate: f64,
    private sections: Sections,
  ) {}

  /** Designs a filter of one of the families, from order 1 to 8. Frequencies are in Hz, `ripple` in dB. */
  design(family: f32, mode: f32, order: f32, cutoff: f64, highCutoff: f64, ripple: f64): void {
    const type = <i32>clamp(mode, 0, <f32>bandStop);
    const familyIndex = <i32>clamp(family, 0, <f32>bessel);
    const wholeOrder = <i32>Math.round(clamp(order, 1, 8));
    this.low = this.prewarp(type >= bandPass ? min(cutoff, highCutoff) : cutoff);
    this.high = max(this.prewarp(max(highCutoff, 1.01 * cutoff)), 1.001 * this.low);
    this.used = 0;
    this.prototype.set(familyIndex, wholeOrder, ripple);
    // The prototype of a Chebyshev filter of even order has its lowest passband gain at 0 Hz.
    let gain = familyIndex == chebyshev && !(wholeOrder & 1) ? Math.pow(10, -ripple / 20) : 1;
    for (let i = 0; i < this.prototype.count; i++) {
      this.prototype.select(i);
      if (type >= bandPass) this.addBand(type == bandPass, gain);
      else this.addEdge(type == highPass, gain);
      gain = 1;
    }
    while (this.used < maxSections) this.next().rampToBypass(0);
  }

  private addEdge(isHighPass: bool, gain: f64): void {
    const re = this.prototype.re;
    const im = this.prototype.im;
    const radius = Math.sqrt(re * re + im * im);
    const damping = (-2 * re) / radius;
    // A single pole becomes a pair, and a zero cancels the second one.
    const zero: f64 = im == 0 ? 1 : 0;
    if (isHighPass) {
      this.next().rampTo(this.low / radius, damping, gain, gain * (zero - damping), -gain, 0);
    } else {
      this.next().rampTo(this.low * radius, damping, 0, gain * zero, gain, 0);
    }
  }

  /** Each pole of the low-pass becomes two, one on each side of the band's centre. */
  private addBand(isBandPass: bool, gain: f64): void {
    const re = this.prototype.re;
    const im = this.prototype.im;
    const width = this.high - this.low;
    const center = this.low * this.high;
    const scale = isBandPass ? width : width / (re * re + im * im);
    const sumRe = scale * re;
    const sumIm = isBandPass ? scale * im : -scale * im;
    if (im == 0) return this.addPair(isBandPass, Math.sqrt(center), -sumRe / Math.sqrt(center), gain);
    // The poles are half of the sum, plus and minus half the root of this.
    const squareRe = sumRe * sumRe - sumIm * sumIm - 4 * center;
    const squareIm = 2 * sumRe * sumIm;
    const magnitude = Math.sqrt(squareRe * squareRe + squareIm * squareIm);
    const rootRe = Math.sqrt(max(0, (magnitude + squareRe) / 2));
    const rootIm = (squareIm < 0 ? -1 : 1) * Math.sqrt(max(0, (magnitude - squareRe) / 2));
    this.addPole(isBandPass, (sumRe + rootRe) / 2, (sumIm + rootIm) / 2, gain);
    this.addPole(isBandPass, (sumRe - rootRe) / 2, (sumIm - rootIm) / 2, 1);
  }

  private addPole(isBandPass: bool, re: f64, im: f64, gain: f64): void {
    const edge = Math.sqrt(re * re + im * im);
    this.addPair(isBandPass, edge, (-2 * re) / edge, gain);
  }

  private addPair(isBandPass: bool, edge: f64, damping: f64, gain: f64): void {
    const center = (this.low * this.high) / (edge * edge);
    if (!isBandPass) return this.next().rampTo(edge, damping, gain, -gain * damping, gain * (center - 1), 0);
    // 0 dB at the band's centre.
    const band = Math.sqrt(((1 - center) * (1 - center)) / center + damping * damping);
    this.next().rampTo(edge, damping, 0, gain * band, 0, 0);
  }

  private prewarp(frequency: f64): f64 {
    return Math.tan((Math.PI * min(0.49 * this.rate, frequency)) / this.rate);
  }

  private next(): Section {
    return this.sections.at(this.used++);
  }
}
