import { pointerTo } from './floats';

/** Frames that are written at a time. */
export const sweepFrames: i32 = 32;

const laneSteps = f32x4(0, 1, 2, 3);

/** A low-frequency oscillator from 0 to 1. */
export class Sweep {
  /** The phase, in cycles. */
  private place: f64 = 0;
  private pace: f64 = 0;

  constructor(private rate: f32) {}

  restart(place: f64): void {
    this.place = place;
  }

  /** Sets the frequency. */
  setSpeed(hertz: f64): void {
    this.pace = hertz / this.rate;
  }

  /** The value of the sine `ahead` cycles from here. */
  at(ahead: f64): f32 {
    return <f32>(0.5 - 0.5 * Math.cos(2 * Math.PI * (this.place + ahead)));
  }

  /** Writes the next 32 frames of a sine. Its phase offset goes from `ahead` to `later`, in cycles. */
  writeSine(row: usize, ahead: f64 = 0, later: f64 = ahead): void {
    const angle = 2 * Math.PI * (this.place + ahead);
    const step = 2 * Math.PI * (this.pace + (later - ahead) / sweepFrames);
    const turnRe = Math.cos(step);
    const turnIm = Math.sin(step);
    let re = Math.cos(angle) / 2;
    let im = Math.sin(angle) / 2;
    for (const end = pointerTo(row, sweepFrames); row < end; row += 4) {
      store<f32>(row, <f32>(0.5 - re));
      const next = re * turnRe - im * turnIm;
      im = re * turnIm + im * turnRe;
      re = next;
    }
  }

  /** The same for a triangle wave. */
  writeTriangle(row: usize, ahead: f64 = 0, later: f64 = ahead): void {
    let place = this.place + ahead;
    place -= Math.floor(place);
    const pace = f32x4.splat(<f32>(this.pace + (later - ahead) / sweepFrames));
    let places = f32x4.add(f32x4.splat(<f32>place), f32x4.mul(pace, laneSteps));
    const four = f32x4.mul(pace, f32x4.splat(4));
    const one = f32x4.splat(1);
    for (const end = pointerTo(row, sweepFrames); row < end; row += 16) {
      const part = f32x4.sub(places, f32x4.floor(places));
      v128.store(row, f32x4.sub(one, f32x4.abs(f32x4.sub(f32x4.add(part, part), one))));
      places = f32x4.add(places, four);
    }
  }

  /** Advances the phase by 32 frames. */
  advance(): void {
    this.place += this.pace * sweepFrames;
    this.place -= Math.floor(this.place);
  }
}
