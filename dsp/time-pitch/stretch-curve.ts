/**
 * A stretch ratio over input time, and its integral, the output time. Between two points, the ratio changes
 * exponentially: a pitch curve is linear in semitones.
 */
export class StretchCurve {
  private inputTimes: StaticArray<f64>;
  private ratios: StaticArray<f64>;
  /** The slope of the ratio's logarithm after each point, per frame. */
  private logSlopes: StaticArray<f64>;
  private outputTimes: StaticArray<f64>;
  private last: i32 = 0;
  /** The segment of the last query, which most queries fall into again. */
  private segment: i32 = 0;

  /** Starts at time 0 with `ratio`. Up to `points` points can be added. */
  constructor(ratio: f64, points: i32 = 0) {
    this.inputTimes = new StaticArray<f64>(points + 1);
    this.ratios = new StaticArray<f64>(points + 1);
    this.logSlopes = new StaticArray<f64>(points + 1);
    this.outputTimes = new StaticArray<f64>(points + 1);
    this.ratios[0] = ratio;
  }

  get isConstant(): bool {
    return this.last == 0;
  }

  /** Adds a point, which must not lie before the last one. */
  add(inputTime: f64, ratio: f64): void {
    const last = this.last;
    const frames = inputTime - this.inputTimes[last];
    if (frames > 0) {
      this.logSlopes[last] = Math.log(ratio / this.ratios[last]) / frames;
      this.last++;
      this.inputTimes[this.last] = inputTime;
      this.outputTimes[this.last] = this.outputTimes[last] + this.integral(last, frames);
    }
    this.ratios[this.last] = ratio;
  }

  ratioAt(inputTime: f64): f64 {
    while (this.segment < this.last && inputTime >= this.inputTimes[this.segment + 1]) this.segment++;
    while (this.segment > 0 && inputTime < this.inputTimes[this.segment]) this.segment--;
    const frames = Math.max(0, inputTime - this.inputTimes[this.segment]);
    return this.ratios[this.segment] * Math.exp(this.logSlopes[this.segment] * frames);
  }

  outputTimeAt(inputTime: f64): f64 {
    while (this.segment < this.last && inputTime >= this.inputTimes[this.segment + 1]) this.segment++;
    while (this.segment > 0 && inputTime < this.inputTimes[this.segment]) this.segment--;
    return (
      this.outputTimes[this.segment] + this.integral(this.segment, inputTime - this.inputTimes[this.segment])
    );
  }

  inputTimeAt(outputTime: f64): f64 {
    while (this.segment < this.last && outputTime >= this.outputTimes[this.segment + 1]) this.segment++;
    while (this.segment > 0 && outputTime < this.outputTimes[this.segment]) this.segment--;
    const linear = (outputTime - this.outputTimes[this.segment]) / this.ratios[this.segment];
    const logSlope = this.logSlopes[this.segment];
    const exponent = logSlope * linear;
    return (
      this.inputTimes[this.segment] + (isNegligible(exponent) ? linear : Math.log1p(exponent) / logSlope)
    );
  }

  private integral(segment: i32, frames: f64): f64 {
    const logSlope = this.logSlopes[segment];
    const exponent = logSlope * frames;
    return this.ratios[segment] * (isNegligible(exponent) ? frames : Math.expm1(exponent) / logSlope);
  }
}

/** Whether the ratio counts as constant. Avoids a division by 0. */
function isNegligible(value: f64): bool {
  return Math.abs(value) < 1e-12;
}
