import { clamp } from '../kit/clamp';
import { copyFloats, floatAt, setFloat } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { Section, Sections } from '../kit/sections';
import { maxStereoFrames, StereoEffect } from './stereo-effect';

const frequency = 0;
const q = 1;
const gain = 2;
const harmonics = 3;
const harmonicSlope = 4;
const humOnly = 5;

const maxNotches = 20;

/** Kind 130: notches at a frequency and its harmonics, or only what they remove. */
export class DeHummer extends StereoEffect {
  private sections: Sections = new Sections(maxNotches);
  private leftInput: usize = allocateFloats(maxStereoFrames);
  private rightInput: usize = allocateFloats(maxStereoFrames);
  private humAmount: f32 = 0;
  private humSlope: f32 = 0;

  clear(): void {
    this.sections.clear();
  }

  tune(step: i32): void {
    const frames = this.rampFrames;
    const first = clamp(this.setting(frequency), 20, 1000);
    const count = <i32>Math.round(clamp(this.setting(harmonics), 1, <f32>maxNotches));
    const slope = clamp(this.setting(harmonicSlope), 0, 100) / 100;
    let depth: f64 = clamp(this.setting(gain), -80, 0);
    for (let i = 0; i < maxNotches; i++) {
      const center = <f64>first * (i + 1);
      const section = this.sections.at(i);
      if (i < count && center < 0.45 * this.rate) this.notch(section, center, depth, frames);
      else section.rampToBypass(frames);
      depth *= slope;
    }
    const amount = clamp(this.value(humOnly), 0, 1);
    this.humSlope = step > 0 ? (amount - this.humAmount) / <f32>step : 0;
    if (step == 0) this.humAmount = amount;
  }

  /** Designs a notch from poles and zeros at the same angle. Their radii determine its width and depth. */
  private notch(section: Section, center: f64, depth: f64, frames: i32): void {
    const angle = (2 * Math.PI * center) / this.rate;
    const width = 1 - Math.exp((-Math.PI * center) / (clamp(this.setting(q), 5, 200) * this.rate));
    const zero = 1 - Math.pow(10, depth / 20) * width;
    const pole = 1 - width;
    // The analog prototype follows from the squared distances of the poles and zeros to the points of 0 Hz and of half
    // the sample rate on the unit circle.
    const low = distance(pole, angle);
    const high = distance(pole, Math.PI - angle);
    const edge = Math.sqrt(low / high);
    const damping = (2 * (1 - pole * pole)) / (edge * high);
    const top = distance(zero, Math.PI - angle) / high;
    const band = (2 * (1 - zero * zero)) / (edge * high) - damping * top;
    section.rampTo(edge, damping, top, band, distance(zero, angle) / low - top, frames);
  }

  protected renderStereo(left: usize, right: usize, frames: i32): void {
    if (this.humAmount == 0 && this.humSlope == 0) return this.sections.process(left, right, frames);
    copyFloats(this.leftInput, left, frames);
    copyFloats(this.rightInput, right, frames);
    this.sections.process(left, right, frames);
    for (let i = 0; i < frames; i++) {
      this.humAmount += this.humSlope;
      mixHum(left, this.leftInput, i, this.humAmount);
      mixHum(right, this.rightInput, i, this.humAmount);
    }
  }
}

/** Crossfades from the filtered sample to the removed hum. */
function mixHum(output: usize, input: usize, i: i32, amount: f32): void {
  const filtered = floatAt(output, i);
  const hum = floatAt(input, i) - filtered;
  setFloat(output, i, filtered + amount * (hum - filtered));
}

/** The squared distance of a point on the unit circle from one at `radius`, `angle` further round. */
function distance(radius: f64, angle: f64): f64 {
  const half = Math.sin(angle / 2);
  return (1 - radius) * (1 - radius) + 4 * radius * half * half;
}
