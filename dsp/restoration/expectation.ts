import { doubleAt, setDouble } from '../kit/doubles';
import { floatAt, pointerTo } from '../kit/floats';
import { allocateDoubles } from '../kit/memory';

/** Tells how a sound would have gone on, by the factors of a predictor. */
export class Expectation {
  /** How far what is expected may be off by now: a multiple of the power that single errors have. */
  spread: f64 = 0;
  private factors: usize = 0;
  private index: i32 = 0;
  /** What would have followed, and what a single error leads to, 64-bit floats. */
  private expected: usize;
  private answer: usize;

  /** For `longest` samples at most. */
  constructor(
    private taps: i32,
    longest: i32,
  ) {
    this.expected = allocateDoubles(taps + longest);
    this.answer = allocateDoubles(taps + longest);
  }

  /** Goes on from the samples before `sound`. */
  begin(sound: usize, factors: usize): void {
    const taps = this.taps;
    this.factors = factors;
    this.index = taps;
    this.spread = 0;
    for (let i = 0; i < taps; i++) {
      setDouble(this.expected, i, <f64>floatAt(sound - pointerTo(0, taps), i));
      setDouble(this.answer, i, 0);
    }
  }

  /** How far the sample that follows is from what is expected. */
  miss(sample: f32): f64 {
    const place = this.index;
    let expected: f64 = 0;
    let answer: f64 = place == this.taps ? 1 : 0;
    for (let tap = 1; tap <= this.taps; tap++) {
      const factor = doubleAt(this.factors, tap);
      expected -= factor * doubleAt(this.expected, place - tap);
      answer -= factor * doubleAt(this.answer, place - tap);
    }
    setDouble(this.expected, place, expected);
    setDouble(this.answer, place, answer);
    this.spread += answer * answer;
    this.index++;
    return Math.abs(<f64>sample - expected);
  }
}
