import { doubleAt, setDouble } from '../kit/doubles';
import { floatAt, pointerTo } from '../kit/floats';
import { allocateDoubles } from '../kit/memory';

/** Extrapolates a sound by linear prediction, and compares it with the samples that follow. */
export class Extrapolation {
  /** The variance of the latest extrapolated sample, as a multiple of that of a single prediction error. */
  variance: f64 = 0;
  private coefficients: usize = 0;
  private index: i32 = 0;
  /** The extrapolated samples, and the impulse response of the predictor, 64-bit floats. */
  private extrapolated: usize;
  private response: usize;

  constructor(
    private taps: i32,
    maxCount: i32,
  ) {
    this.extrapolated = allocateDoubles(taps + maxCount);
    this.response = allocateDoubles(taps + maxCount);
  }

  /** Starts an extrapolation at `sound`, from the samples before it and with the coefficients of a predictor. */
  begin(sound: usize, coefficients: usize): void {
    const taps = this.taps;
    this.coefficients = coefficients;
    this.index = taps;
    this.variance = 0;
    for (let i = 0; i < taps; i++) {
      setDouble(this.extrapolated, i, <f64>floatAt(sound - pointerTo(0, taps), i));
      setDouble(this.response, i, 0);
    }
  }

  /** Extrapolates the next sample, and returns its distance from the actual one. */
  errorOf(sample: f32): f64 {
    const index = this.index;
    let extrapolated: f64 = 0;
    let response: f64 = index == this.taps ? 1 : 0;
    for (let tap = 1; tap <= this.taps; tap++) {
      const coefficient = doubleAt(this.coefficients, tap);
      extrapolated -= coefficient * doubleAt(this.extrapolated, index - tap);
      response -= coefficient * doubleAt(this.response, index - tap);
    }
    setDouble(this.extrapolated, index, extrapolated);
    setDouble(this.response, index, response);
    this.variance += response * response;
    this.index++;
    return Math.abs(<f64>sample - extrapolated);
  }
}
