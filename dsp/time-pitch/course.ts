/**
 * A factor over time, and how far a clock gets that runs at this factor. Between two points the factor changes by
 * equal ratios in equal times, so that a pitch glides as its curve is drawn.
 */
export class Course {
  private times: StaticArray<f64>;
  private factors: StaticArray<f64>;
  /** How much the factor's logarithm grows in a frame after each point. */
  private growths: StaticArray<f64>;
  /** What the clock shows at each point. */
  private clocks: StaticArray<f64>;
  private last: i32 = 0;
  /** The point that the latest question fell behind: the next one mostly does, too. */
  private point: i32 = 0;

  /** Begins at time 0 with `factor`, and has room for so many `points` after that. */
  constructor(factor: f64, points: i32 = 0) {
    this.times = new StaticArray<f64>(points + 1);
    this.factors = new StaticArray<f64>(points + 1);
    this.growths = new StaticArray<f64>(points + 1);
    this.clocks = new StaticArray<f64>(points + 1);
    this.factors[0] = factor;
  }

  /** Whether the factor is always the same. */
  get isConstant(): bool {
    return this.last == 0;
  }

  /** Leads on to `factor` at `time`, which is not before the last point. */
  add(time: f64, factor: f64): void {
    const last = this.last;
    const frames = time - this.times[last];
    if (frames > 0) {
      this.growths[last] = Math.log(factor / this.factors[last]) / frames;
      this.last++;
      this.times[this.last] = time;
      this.clocks[this.last] = this.clocks[last] + this.passed(last, frames);
    }
    this.factors[this.last] = factor;
  }

  factorAt(time: f64): f64 {
    while (this.point < this.last && time >= this.times[this.point + 1]) this.point++;
    while (this.point > 0 && time < this.times[this.point]) this.point--;
    const frames = Math.max(0, time - this.times[this.point]);
    return this.factors[this.point] * Math.exp(this.growths[this.point] * frames);
  }

  clockAt(time: f64): f64 {
    while (this.point < this.last && time >= this.times[this.point + 1]) this.point++;
    while (this.point > 0 && time < this.times[this.point]) this.point--;
    return this.clocks[this.point] + this.passed(this.point, time - this.times[this.point]);
  }

  timeAt(clock: f64): f64 {
    while (this.point < this.last && clock >= this.clocks[this.point + 1]) this.point++;
    while (this.point > 0 && clock < this.clocks[this.point]) this.point--;
    const steady = (clock - this.clocks[this.point]) / this.factors[this.point];
    const growth = this.growths[this.point];
    const bent = growth * steady;
    return this.times[this.point] + (isSmall(bent) ? steady : Math.log1p(bent) / growth);
  }

  private passed(point: i32, frames: f64): f64 {
    const growth = this.growths[point];
    const bent = growth * frames;
    return this.factors[point] * (isSmall(bent) ? frames : Math.expm1(bent) / growth);
  }
}

/** Whether a change makes no difference, also before the first point, where nothing changes. */
function isSmall(change: f64): bool {
  return Math.abs(change) < 1e-12;
}
