import { dotDoubles } from '../kit/doubles';
import { pointerTo } from '../kit/floats';
import { allocate, reserve } from '../kit/memory';
import { Predictor } from './predictor';

/**
 * Finds samples that are lost: those that leave a predictor the smallest errors, before and behind them. They may lie
 * anywhere among the samples that are known (Janssen, Veldhuis and Vries, 1986).
 */
export class GapFiller {
  /** Where the lost samples lie, rising, as 32-bit integers. */
  private places: usize;
  lost: i32 = 0;

  /** Sums of the predictor's factors times those at a distance, to both sides. */
  private weights: usize;
  /** The samples as 64-bit floats, the lost ones 0, with zeros around them. */
  private known: usize;
  private solution: usize;
  /** The equations' lower triangle: a row ends at the diagonal, and reaches back as far as a prediction does. */
  private rows: usize;

  constructor(
    longest: i32,
    mostLost: i32,
    private mostTaps: i32,
  ) {
    this.places = allocate(mostLost << 2);
    this.weights = allocate((2 * mostTaps + 1) << 3) + ((<usize>mostTaps) << 3);
    this.known = allocate((longest + 2 * mostTaps + 2) << 3) + ((<usize>mostTaps) << 3);
    this.solution = allocate((mostLost + 2) << 3);
    this.rows = reserve(mostLost * (mostTaps + 1) * 8);
  }

  restart(): void {
    this.lost = 0;
  }

  /** Counts a sample as lost. */
  lose(place: i32): void {
    store<i32>(this.places + ((<usize>this.lost) << 2), place);
    this.lost++;
  }

  place(index: i32): i32 {
    return load<i32>(this.places + ((<usize>index) << 2));
  }

  value(index: i32): f64 {
    return load<f64>(this.solution + ((<usize>index) << 3));
  }

  /** Finds the lost ones of `count` samples. Answers false where the predictor leaves no single answer. */
  solve(samples: usize, count: i32, predictor: Predictor): bool {
    const taps = predictor.taps;
    for (let distance = 0; distance <= taps; distance++) {
      const factors = predictor.factors;
      const sum = dotDoubles(factors, factors + ((<usize>distance) << 3), taps + 1 - distance);
      store<f64>(this.weights + ((<usize>distance) << 3), sum);
      store<f64>(this.weights - ((<usize>distance) << 3), sum);
    }
    this.load(samples, count, taps);
    return this.decompose(taps) && this.substitute(taps);
  }

  /** The power of the errors that the predictor makes in the `count` samples with the solution among them. */
  errorsLeft(count: i32, predictor: Predictor): f64 {
    for (let i = 0; i < this.lost; i++) {
      store<f64>(this.known + ((<usize>this.place(i)) << 3), this.value(i));
    }
    let power: f64 = 0;
    for (let i = 0; i + predictor.taps < count; i++) {
      const error = dotDoubles(predictor.factors, this.known + ((<usize>i) << 3), predictor.taps + 1);
      power += error * error;
    }
    return power;
  }

  /** The same as a multiple of what is usual for so many. */
  excess(count: i32, predictor: Predictor): f64 {
    return this.errorsLeft(count, predictor) / (<f64>(count - predictor.taps) * predictor.errorPower);
  }

  /** Writes the solution in place of the lost samples. */
  write(samples: usize): void {
    for (let i = 0; i < this.lost; i++) store<f32>(pointerTo(samples, this.place(i)), <f32>this.value(i));
  }

  private load(samples: usize, count: i32, taps: i32): void {
    memory.fill(this.known - ((<usize>taps) << 3), 0, (<usize>taps) << 3);
    memory.fill(this.known + ((<usize>count) << 3), 0, (<usize>taps) << 3);
    for (let i = 0; i < count; i++) {
      store<f64>(this.known + ((<usize>i) << 3), <f64>load<f32>(pointerTo(samples, i)));
    }
    for (let i = 0; i < this.lost; i++) store<f64>(this.known + ((<usize>this.place(i)) << 3), 0);
  }

  /** Where row `index` would have its column 0. */
  private row(index: i32): usize {
    return this.rows + ((<usize>(index * this.mostTaps + this.mostTaps)) << 3);
  }

  private decompose(taps: i32): bool {
    let first = 0;
    for (let i = 0; i < this.lost; i++) {
      while (this.place(i) - this.place(first) > taps) first++;
      let column = first;
      for (; column + 4 <= i; column += 4) this.solveFour(i, first, column);
      for (; column < i; column++) this.solveColumn(i, first, column);
      const offset = (<usize>first) << 3;
      const row = this.row(i);
      const rest = load<f64>(this.weights) * (1 + 1e-11) - dotDoubles(row + offset, row + offset, i - first);
      if (!(rest > 0)) return false;
      store<f64>(row + ((<usize>i) << 3), Math.sqrt(rest));
    }
    return true;
  }

  /** Finds what row `index` has in a column, from its `first` one on. */
  private solveColumn(index: i32, first: i32, column: i32): void {
    const row = this.row(index);
    const other = this.row(column);
    const offset = (<usize>first) << 3;
    const sum = this.weight(index, column) - dotDoubles(row + offset, other + offset, column - first);
    const own = (<usize>column) << 3;
    store<f64>(row + own, sum / load<f64>(other + own));
  }

  /** The same for four columns at once, which takes a third of the time. `column` lies a multiple of 4 from `first`. */
  private solveFour(index: i32, first: i32, column: i32): void {
    const row = this.row(index);
    const a = this.row(column);
    const b = this.row(column + 1);
    const c = this.row(column + 2);
    const d = this.row(column + 3);
    let sumA = f64x2.splat(0);
    let sumB = f64x2.splat(0);
    let sumC = f64x2.splat(0);
    let sumD = f64x2.splat(0);
    const own = (<usize>column) << 3;
    for (let at = (<usize>first) << 3; at < own; at += 16) {
      const known = v128.load(row + at);
      sumA = f64x2.add(sumA, f64x2.mul(known, v128.load(a + at)));
      sumB = f64x2.add(sumB, f64x2.mul(known, v128.load(b + at)));
      sumC = f64x2.add(sumC, f64x2.mul(known, v128.load(c + at)));
      sumD = f64x2.add(sumD, f64x2.mul(known, v128.load(d + at)));
    }
    const valueA = (this.weight(index, column) - total(sumA)) / load<f64>(a + own);
    const restB = this.weight(index, column + 1) - total(sumB) - valueA * load<f64>(b + own);
    const valueB = restB / load<f64>(b + own, 8);
    const restC = this.weight(index, column + 2) - total(sumC) - valueA * load<f64>(c + own);
    const valueC = (restC - valueB * load<f64>(c + own, 8)) / load<f64>(c + own, 16);
    const restD = this.weight(index, column + 3) - total(sumD) - valueA * load<f64>(d + own);
    const valueD =
      (restD - valueB * load<f64>(d + own, 8) - valueC * load<f64>(d + own, 16)) / load<f64>(d + own, 24);
    store<f64>(row + own, valueA);
    store<f64>(row + own, valueB, 8);
    store<f64>(row + own, valueC, 16);
    store<f64>(row + own, valueD, 24);
  }

  /** What the equations have for two lost samples. */
  private weight(index: i32, other: i32): f64 {
    return load<f64>(this.weights + ((<usize>(this.place(index) - this.place(other))) << 3));
  }

  /** The first column of a row that isn't 0. */
  private firstColumn(index: i32, taps: i32): i32 {
    const place = this.place(index);
    let first = max(0, index - taps);
    while (place - this.place(first) > taps) first++;
    return first;
  }

  private substitute(taps: i32): bool {
    for (let i = 0; i < this.lost; i++) {
      const at = this.known + ((<usize>this.place(i)) << 3);
      const reach = (<usize>taps) << 3;
      let sum = -dotDoubles(this.weights - reach, at - reach, 2 * taps + 1);
      const first = this.firstColumn(i, taps);
      const offset = (<usize>first) << 3;
      sum -= dotDoubles(this.row(i) + offset, this.solution + offset, i - first);
      store<f64>(this.solution + ((<usize>i) << 3), sum / load<f64>(this.row(i) + ((<usize>i) << 3)));
    }
    for (let i = this.lost - 1; i >= 0; i--) {
      const row = this.row(i);
      const value = this.value(i) / load<f64>(row + ((<usize>i) << 3));
      store<f64>(this.solution + ((<usize>i) << 3), value);
      for (let column = this.firstColumn(i, taps); column < i; column++) {
        const offset = (<usize>column) << 3;
        const rest = load<f64>(this.solution + offset) - value * load<f64>(row + offset);
        store<f64>(this.solution + offset, rest);
      }
    }
    return this.lost == 0 || isFinite(this.value(0));
  }
}

function total(pair: v128): f64 {
  return f64x2.extract_lane(pair, 0) + f64x2.extract_lane(pair, 1);
}
