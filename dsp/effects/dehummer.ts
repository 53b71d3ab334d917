import { copyFloats, floatAt, pointerTo, setFloat } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { within } from '../kit/range';
import { Section, Sections } from '../kit/sections';
import { Effect } from './effect';

const frequency = 0;
const q = 1;
const gain = 2;
const harmonics = 3;
const harmonicSlope = 4;
const humOnly = 5;

const mostNotches = 20;
const piece = 256;

/** Kind 130: notches at a frequency and its multiples, or what they take away. */
export class DeHummer extends Effect {
  private sections: Sections = new Sections(mostNotches);
  private input: usize = allocateFloats(2 * piece);
  private humShare: f32 = 0;
  private humSlope: f32 = 0;

  clear(): void {
    this.sections.clear();
  }

  tune(step: i32): void {
    const frames = this.slideFrames;
    const first = within(this.setting(frequency), 20, 1000);
    const count = <i32>Math.round(within(this.setting(harmonics), 1, <f32>mostNotches));
    const slope = within(this.setting(harmonicSlope), 0, 100) / 100;
    let depth: f64 = within(this.setting(gain), -80, 0);
    for (let i = 0; i < mostNotches; i++) {
      const center = <f64>first * (i + 1);
      const section = this.sections.at(i);
      if (i < count && center < 0.45 * this.rate) this.notch(section, center, depth, frames);
      else section.glideToRest(frames);
      depth *= slope;
    }
    const share = within(this.value(humOnly), 0, 1);
    this.humSlope = step > 0 ? (share - this.humShare) / <f32>step : 0;
    if (step == 0) this.humShare = share;
  }

  /** Poles and zeros at the same angle. How close they lie to the circle makes the width and the depth. */
  private notch(section: Section, center: f64, depth: f64, frames: i32): void {
    const turn = (2 * Math.PI * center) / this.rate;
    const reach = 1 - Math.exp((-Math.PI * center) / (within(this.setting(q), 5, 200) * this.rate));
    const zero = 1 - Math.pow(10, depth / 20) * reach;
    const pole = 1 - reach;
    // The distances from 0 Hz and from the end of the spectrum, squared, say what the analog filter behind it is.
    const low = distance(pole, turn);
    const high = distance(pole, Math.PI - turn);
    const edge = Math.sqrt(low / high);
    const damping = (2 * (1 - pole * pole)) / (edge * high);
    const top = distance(zero, Math.PI - turn) / high;
    const band = (2 * (1 - zero * zero)) / (edge * high) - damping * top;
    section.glideTo(edge, damping, top, band, distance(zero, turn) / low - top, frames);
  }

  render(samples: usize, stride: usize, frames: i32): void {
    const other = this.channels > 1 ? samples + stride : samples;
    if (this.humShare == 0 && this.humSlope == 0) return this.sections.process(samples, other, frames);
    for (let start = 0; start < frames; start += piece) {
      const count = min(piece, frames - start);
      const left = pointerTo(samples, start);
      const right = pointerTo(other, start);
      copyFloats(this.input, left, count);
      copyFloats(pointerTo(this.input, piece), right, count);
      this.sections.process(left, right, count);
      for (let i = 0; i < count; i++) {
        this.humShare += this.humSlope;
        this.takeAway(left, this.input, i);
        if (this.channels > 1) this.takeAway(right, pointerTo(this.input, piece), i);
      }
    }
  }

  /** On the way from what is left to what is removed, both are heard. */
  private takeAway(output: usize, input: usize, i: i32): void {
    const rest = floatAt(output, i);
    const hum = floatAt(input, i) - rest;
    setFloat(output, i, rest + this.humShare * (hum - rest));
  }
}

/** From a point on the circle to one at `radius`, `angle` further round, squared. */
function distance(radius: f64, angle: f64): f64 {
  const half = Math.sin(angle / 2);
  return (1 - radius) * (1 - radius) + 4 * radius * half * half;
}
