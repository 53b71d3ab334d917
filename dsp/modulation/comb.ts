import { DelayLine } from '../kit/delay-line';
import { MovingTap } from '../kit/moving-tap';

/** One channel's delay that feeds on itself and may shrink to nothing. */
export class Comb {
  private line: DelayLine;
  private tap: MovingTap = new MovingTap();
  private last: f32 = 0;

  constructor(longest: i32) {
    this.line = new DelayLine(longest);
  }

  clear(): void {
    this.line.clear();
    this.last = 0;
  }

  /** Takes one sample and answers what comes back after `delay` frames, times `sign`. */
  next(sample: f32, delay: f32, feedback: f32, sign: f32): f32 {
    let back: f32;
    if (delay >= 1) {
      this.tap.aim(delay);
      back = sign * this.tap.read(this.line);
    } else {
      // Within the sample that is just being made: what comes back is part of itself.
      const own: f32 = 1 - delay;
      back = (sign * (own * sample + delay * this.last)) / (1 - sign * own * feedback);
    }
    this.last = sample + feedback * back;
    this.line.push(this.last);
    return back;
  }

  /** What lies `delay` frames back from the sample just taken. */
  past(delay: f32): f32 {
    this.tap.aim(delay + 1);
    return this.tap.read(this.line);
  }
}
