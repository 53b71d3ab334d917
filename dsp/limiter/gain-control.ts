import { floatAt, setFloat } from '../kit/floats';
import { MovingAverage } from '../kit/moving-average';
import { SlidingMinimum } from '../kit/sliding-minimum';

/**
 * The gain that keeps a signal under its ceiling. It goes down over the whole look-ahead before a peak, holds until
 * the peak has passed, and recovers.
 */
export class GainControl {
  private held: SlidingMinimum;
  private first: MovingAverage;
  private second: MovingAverage;
  private gain: f64 = 1;

  constructor(longest: i32) {
    this.held = new SlidingMinimum(longest + 2);
    this.first = new MovingAverage(longest / 2 + 2);
    this.second = new MovingAverage(longest / 2 + 2);
  }

  restart(lookahead: i32, hold: i32): void {
    // One after the other, the two averages reach back as far as the look-ahead.
    const half = lookahead / 2 + 1;
    this.held.restart(hold, 1);
    this.first.restart(half, 1);
    this.second.restart(lookahead + 2 - half, 1);
    this.gain = 1;
  }

  /**
   * Turns a row with the sizes of samples into gains for the samples that lie the look-ahead back. `recovery` is the
   * part of a reduction that goes in one frame.
   */
  apply(row: usize, ceilings: usize, count: i32, recovery: f64): void {
    for (let i = 0; i < count; i++) {
      const size = floatAt(row, i);
      const ceiling = floatAt(ceilings, i);
      setFloat(row, i, size > ceiling ? ceiling / size : 1);
    }
    this.held.apply(row, count);
    let gain = this.gain;
    for (let i = 0; i < count; i++) {
      gain = Math.min(floatAt(row, i), gain + (1 - gain) * recovery);
      setFloat(row, i, <f32>gain);
    }
    this.gain = gain;
    this.first.apply(row, count);
    this.second.apply(row, count);
  }
}
