import { doubleAt, setDouble } from '../kit/doubles';
import { floatAt, pointerTo } from '../kit/floats';
import { allocateDoubles } from '../kit/memory';

/** Extrapolates a sound by linear prediction, and compares it with the samples that follow. */
export class Extrapolation {
  /** The variance of the latest extrapolated sample, as a multiple of that of a single prediction error. */
  variance: f64 = 0;
  private factors: usize = 0;
  private index: i32 = 0;
  /** The extrapolated samples, and the impulse response of the predictor, 64-bit floats. */
  private extrapolated: usize;
  private response: usize;

  /** For `longest` samples at most. */
  constructor(
    private taps: i32,
    longest: i32,
  ) {
    this.extrapolated = allocateDoubles(taps + longest);
    this.response = allocateDoubles(taps + longest);
  }

  /** Starts behind the samples before `sound`, with the coefficients of a predictor. */
  begin(sound: usize, factors: usize): void {
    const taps = this.taps;
    this.factors = factors;
    this.index = taps;
    this.variance = 0;
    for (let i = 0; i < taps; i++) {
      setDouble(this.extrapolated, i, <f64>floatAt(sound - pointerTo(0, taps), i));
      setDouble(this.response, i, 0);
    }
  }

  /** Extrapolates the next sample, and returns its distance from the actual one. */
  errorOf(sample: f32): f64 {
    const place = this.index;
    let extrapolated: f64 = 0;
    let response: f64 = place == this.taps ? 1 : 0;
    for (let tap = 1; tap <= this.taps; tap++) {
      const factor = doubleAt(this.factors, tap);
      extrapolated -= factor * doubleAt(this.extrapolated, place - tap);
      response -= factor * doubleAt(this.response, place - tap);
    }
    setDouble(this.extrapolated, place, extrapolated);
    setDouble(this.response, place, response);
    this.variance += response * response;
    this.index++;
    return Math.abs(<f64>sample - extrapolated);
  }
}
