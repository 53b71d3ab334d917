import { clearDoubles, dotDoubles, doubleAt, pointerToDouble, setDouble } from '../kit/doubles';
import { floatAt, setFloat } from '../kit/floats';
import { allocate, allocateDoubles, reserve } from '../kit/memory';
import { Predictor } from './predictor';

/**
 * Interpolates lost samples anywhere in a sound: finds those that leave a linear predictor the smallest errors, by
 * least squares (Janssen, Veldhuis and Vries, 1986).
 */
export class LeastSquaresInterpolator {
  /** The positions of the lost samples, ascending, as 32-bit integers. */
  private positions: usize;
  lostCount: i32 = 0;

  /** The autocorrelation of the predictor's coefficients, for lags to both sides. */
  private autocorrelation: usize;
  /** The samples as 64-bit floats, padded with zeros. Lost ones are 0. */
  private samples: usize;
  private solution: usize;
  /** The Cholesky factor of the equations' band matrix: each row ends at the diagonal. */
  private rows: usize;

  constructor(
    maxCount: i32,
    maxLost: i32,
    private maxTaps: i32,
  ) {
    this.positions = allocate(maxLost << 2);
    this.autocorrelation = pointerToDouble(allocateDoubles(2 * maxTaps + 1), maxTaps);
    this.samples = pointerToDouble(allocateDoubles(maxCount + 2 * maxTaps + 2), maxTaps);
    this.solution = allocateDoubles(maxLost + 2);
    this.rows = reserve(maxLost * (maxTaps + 1) * 8);
  }

  restart(): void {
    this.lostCount = 0;
  }

  /** Marks a sample as lost. Positions must ascend. */
  markLost(position: i32): void {
    store<i32>(this.positions + ((<usize>this.lostCount) << 2), position);
    this.lostCount++;
  }

  positionOf(index: i32): i32 {
    return load<i32>(this.positions + ((<usize>index) << 2));
  }

  value(index: i32): f64 {
    return doubleAt(this.solution, index);
  }

  /** Interpolates the lost ones of `count` samples. Returns false if there is no unique solution. */
  solve(samples: usize, count: i32, predictor: Predictor): bool {
    const taps = predictor.taps;
    for (let distance = 0; distance <= taps; distance++) {
      const coefficients = predictor.coefficients;
      const sum = dotDoubles(coefficients, pointerToDouble(coefficients, distance), taps + 1 - distance);
      setDouble(this.autocorrelation, distance, sum);
      setDouble(this.autocorrelation, -distance, sum);
    }
    this.load(samples, count, taps);
    return this.decompose(taps) && this.substitute(taps);
  }

  /** The sum of the squared prediction errors in `count` samples, with the solution in place. */
  residualEnergy(count: i32, predictor: Predictor): f64 {
    for (let i = 0; i < this.lostCount; i++) setDouble(this.samples, this.positionOf(i), this.value(i));
    let power: f64 = 0;
    for (let i = 0; i + predictor.taps < count; i++) {
      const error = dotDoubles(predictor.coefficients, pointerToDouble(this.samples, i), predictor.taps + 1);
      power += error * error;
    }
    return power;
  }

  /** The mean power of these errors, as a multiple of the predictor's usual error power. */
  residualRatio(count: i32, predictor: Predictor): f64 {
    return this.residualEnergy(count, predictor) / (<f64>(count - predictor.taps) * predictor.errorPower);
  }

  /** Writes the solution in place of the lost samples. */
  write(samples: usize): void {
    for (let i = 0; i < this.lostCount; i++) setFloat(samples, this.positionOf(i), <f32>this.value(i));
  }

  private load(samples: usize, count: i32, taps: i32): void {
    clearDoubles(pointerToDouble(this.samples, -taps), taps);
    clearDoubles(pointerToDouble(this.samples, count), taps);
    for (let i = 0; i < count; i++) setDouble(this.samples, i, <f64>floatAt(samples, i));
    for (let i = 0; i < this.lostCount; i++) setDouble(this.samples, this.positionOf(i), 0);
  }

  /** The address that column 0 of a row would have. */
  private row(index: i32): usize {
    return pointerToDouble(this.rows, index * this.maxTaps + this.maxTaps);
  }

  /** Cholesky decomposition. Returns false if the matrix is not positive definite. */
  private decompose(taps: i32): bool {
    let first = 0;
    for (let i = 0; i < this.lostCount; i++) {
      while (this.positionOf(i) - this.positionOf(first) > taps) first++;
      let column = first;
      for (; column + 4 <= i; column += 4) this.solveFour(i, first, column);
      for (; column < i; column++) this.solveColumn(i, first, column);
      const row = this.row(i);
      const known = pointerToDouble(row, first);
      const diagonal = doubleAt(this.autocorrelation, 0) * (1 + 1e-11) - dotDoubles(known, known, i - first);
      if (!(diagonal > 0)) return false;
      setDouble(row, i, Math.sqrt(diagonal));
    }
    return true;
  }

  /** Computes one element of row `index`, whose `first` column is the first that isn't 0. */
  private solveColumn(index: i32, first: i32, column: i32): void {
    const row = this.row(index);
    const other = this.row(column);
    const known = dotDoubles(pointerToDouble(row, first), pointerToDouble(other, first), column - first);
    setDouble(row, column, (this.matrixElement(index, column) - known) / doubleAt(other, column));
  }

  /** Does the same for four columns at once, in a third of the time. `column` is a multiple of 4 from `first`. */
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
    for (let at = pointerToDouble(0, first), end = pointerToDouble(0, column); at < end; at += 16) {
      const known = v128.load(row + at);
      sumA = f64x2.add(sumA, f64x2.mul(known, v128.load(a + at)));
      sumB = f64x2.add(sumB, f64x2.mul(known, v128.load(b + at)));
      sumC = f64x2.add(sumC, f64x2.mul(known, v128.load(c + at)));
      sumD = f64x2.add(sumD, f64x2.mul(known, v128.load(d + at)));
    }
    const valueA = (this.matrixElement(index, column) - total(sumA)) / doubleAt(a, column);
    const restB = this.matrixElement(index, column + 1) - total(sumB) - valueA * doubleAt(b, column);
    const valueB = restB / doubleAt(b, column + 1);
    const restC = this.matrixElement(index, column + 2) - total(sumC) - valueA * doubleAt(c, column);
    const valueC = (restC - valueB * doubleAt(c, column + 1)) / doubleAt(c, column + 2);
    const restD = this.matrixElement(index, column + 3) - total(sumD) - valueA * doubleAt(d, column);
    const lastD = restD - valueB * doubleAt(d, column + 1) - valueC * doubleAt(d, column + 2);
    setDouble(row, column, valueA);
    setDouble(row, column + 1, valueB);
    setDouble(row, column + 2, valueC);
    setDouble(row, column + 3, lastD / doubleAt(d, column + 3));
  }

  /** The element of the matrix for two lost samples. */
  private matrixElement(index: i32, other: i32): f64 {
    return doubleAt(this.autocorrelation, this.positionOf(index) - this.positionOf(other));
  }

  /** The first column of a row that isn't 0. */
  private firstColumn(index: i32, taps: i32): i32 {
    const position = this.positionOf(index);
    let first = max(0, index - taps);
    while (position - this.positionOf(first) > taps) first++;
    return first;
  }

  /** Forward and back substitution. */
  private substitute(taps: i32): bool {
    for (let i = 0; i < this.lostCount; i++) {
      const row = this.row(i);
      const around = pointerToDouble(this.samples, this.positionOf(i) - taps);
      const first = this.firstColumn(i, taps);
      let sum = -dotDoubles(pointerToDouble(this.autocorrelation, -taps), around, 2 * taps + 1);
      sum -= dotDoubles(pointerToDouble(row, first), pointerToDouble(this.solution, first), i - first);
      setDouble(this.solution, i, sum / doubleAt(row, i));
    }
    for (let i = this.lostCount - 1; i >= 0; i--) {
      const row = this.row(i);
      const value = this.value(i) / doubleAt(row, i);
      setDouble(this.solution, i, value);
      for (let column = this.firstColumn(i, taps); column < i; column++) {
        setDouble(this.solution, column, this.value(column) - value * doubleAt(row, column));
      }
    }
    return this.lostCount == 0 || isFinite(this.value(0));
  }
}

function total(pair: v128): f64 {
  return f64x2.extract_lane(pair, 0) + f64x2.extract_lane(pair, 1);
}
