import { pointerTo } from './floats';

/** Frames that are written at a time. */
export const lfoFrames: i32 = 32;

const laneOffsets = f32x4(0, 1, 2, 3);

/** A low-frequency oscillator from 0 to 1. */
export class Lfo {
  /** The phase, in cycles. */
  private phase: f64 = 0;
  private phaseStep: f64 = 0;

  constructor(private rate: f32) {}

  restart(phase: f64): void {
    this.phase = phase;
  }

  /** Sets the frequency. */
  setFrequency(hertz: f64): void {
    this.phaseStep = hertz / this.rate;
  }

  /** The value of the sine `offset` cycles from here. */
  at(offset: f64): f32 {
    return <f32>(0.5 - 0.5 * Math.cos(2 * Math.PI * (this.phase + offset)));
  }

  /** Writes the next 32 frames of a sine. Its phase offset, in cycles, goes from `offset` to `endOffset`. */
  writeSine(row: usize, offset: f64 = 0, endOffset: f64 = offset): void {
    const angle = 2 * Math.PI * (this.phase + offset);
    const step = 2 * Math.PI * (this.phaseStep + (endOffset - offset) / lfoFrames);
    const stepRe = Math.cos(step);
    const stepIm = Math.sin(step);
    let re = Math.cos(angle) / 2;
    let im = Math.sin(angle) / 2;
    for (const end = pointerTo(row, lfoFrames); row < end; row += 4) {
      store<f32>(row, <f32>(0.5 - re));
      const next = re * stepRe - im * stepIm;
      im = re * stepIm + im * stepRe;
      re = next;
    }
  }

  /** Writes the next 32 frames of a triangle wave. Its phase offset, in cycles, goes from `offset` to `endOffset`. */
  writeTriangle(row: usize, offset: f64 = 0, endOffset: f64 = offset): void {
    let phase = this.phase + offset;
    phase -= Math.floor(phase);
    const step = f32x4.splat(<f32>(this.phaseStep + (endOffset - offset) / lfoFrames));
    let phases = f32x4.add(f32x4.splat(<f32>phase), f32x4.mul(step, laneOffsets));
    const four = f32x4.mul(step, f32x4.splat(4));
    const one = f32x4.splat(1);
    for (const end = pointerTo(row, lfoFrames); row < end; row += 16) {
      const fraction = f32x4.sub(phases, f32x4.floor(phases));
      v128.store(row, f32x4.sub(one, f32x4.abs(f32x4.sub(f32x4.add(fraction, fraction), one))));
      phases = f32x4.add(phases, four);
    }
  }

  /** Advances the phase by 32 frames. */
  advance(): void {
    this.phase += this.phaseStep * lfoFrames;
    this.phase -= Math.floor(this.phase);
  }
}
