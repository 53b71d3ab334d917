import { DelayLine } from '../kit/delay-line';
import { FractionalTap } from '../kit/fractional-tap';

/** A feedback comb filter for one channel. Its delay can be as short as 0. */
export class Comb {
  private line: DelayLine;
  private tap: FractionalTap = new FractionalTap();
  private last: f32 = 0;

  constructor(maxDelay: i32) {
    this.line = new DelayLine(maxDelay);
  }

  clear(): void {
    this.line.clear();
    this.last = 0;
  }

  /** Processes a sample. Returns the delayed signal times `sign`. */
  next(sample: f32, delay: f32, feedback: f32, sign: f32): f32 {
    let delayed: f32;
    if (delay >= 1) {
      this.tap.setDelay(delay);
      delayed = sign * this.tap.read(this.line);
    } else {
      // The delayed signal contains part of the current sample, so the loop without delay is solved for it.
      const currentShare: f32 = 1 - delay;
      delayed = (sign * (currentShare * sample + delay * this.last)) / (1 - sign * currentShare * feedback);
    }
    this.last = sample + feedback * delayed;
    this.line.push(this.last);
    return delayed;
  }

  /** Reads the signal `delay` frames before the latest sample. */
  read(delay: f32): f32 {
    this.tap.setDelay(delay + 1);
    return this.tap.read(this.line);
  }
}
