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

  /** The value of the sine `ahead` cycles from here. */
  at(ahead: f64): f32 {
    return <f32>(0.5 - 0.5 * Math.cos(2 * Math.PI * (this.phase + ahead)));
  }

  /** Writes the next 32 frames of a sine. Its phase offset goes from `ahead` to `later`, in cycles. */
  writeSine(row: usize, ahead: f64 = 0, later: f64 = ahead): void {
    const angle = 2 * Math.PI * (this.phase + ahead);
    const step = 2 * Math.PI * (this.phaseStep + (later - ahead) / lfoFrames);
    const turnRe = Math.cos(step);
    const turnIm = Math.sin(step);
    let re = Math.cos(angle) / 2;
    let im = Math.sin(angle) / 2;
    for (const end = pointerTo(row, lfoFrames); row < end; row += 4) {
      store<f32>(row, <f32>(0.5 - re));
      const next = re * turnRe - im * turnIm;
      im = re * turnIm + im * turnRe;
      re = next;
    }
  }

  /** The same for a triangle wave. */
  writeTriangle(row: usize, ahead: f64 = 0, later: f64 = ahead): void {
    let place = this.phase + ahead;
    place -= Math.floor(place);
    const pace = f32x4.splat(<f32>(this.phaseStep + (later - ahead) / lfoFrames));
    let places = f32x4.add(f32x4.splat(<f32>place), f32x4.mul(pace, laneOffsets));
    const four = f32x4.mul(pace, f32x4.splat(4));
    const one = f32x4.splat(1);
    for (const end = pointerTo(row, lfoFrames); row < end; row += 16) {
      const part = f32x4.sub(places, f32x4.floor(places));
      v128.store(row, f32x4.sub(one, f32x4.abs(f32x4.sub(f32x4.add(part, part), one))));
      places = f32x4.add(places, four);
    }
  }

  /** Advances the phase by 32 frames. */
  advance(): void {
    this.phase += this.phaseStep * lfoFrames;
    this.phase -= Math.floor(this.phase);
  }
}
