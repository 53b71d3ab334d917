import { addScaledDoubles, dotDoubles, doubleAt, pointerToDouble, setDouble } from './doubles';
import { allocateDoubles } from './memory';

/**
 * Solves linear equations with a symmetric Toeplitz matrix by Levinson's recursion, in quadratic time.
 */
export class ToeplitzSolver {
  /** The forward vector, and the backward vector, its reverse, which grows towards its start. */
  private forward: usize;
  private backward: usize;

  constructor(private maxCount: i32) {
    this.forward = allocateDoubles(maxCount);
    this.backward = allocateDoubles(maxCount);
  }

  /**
   * Replaces two right sides, `one` and `other`, by the solutions. `factors` contains the diagonals of the matrix, from
   * that at a distance of `bandwidth` to the main one. Others are 0. Returns false if there is no unique solution.
   */
  solve(factors: usize, bandwidth: i32, count: i32, one: usize, other: usize): bool {
    const forward = this.forward;
    let backward = pointerToDouble(this.backward, this.maxCount - 1);
    let power = doubleAt(factors, bandwidth);
    setDouble(forward, 0, 1);
    setDouble(backward, 0, 1);
    for (let row = 0; row < count; row++) {
      const nearCount = min(row, bandwidth);
      const far = row - nearCount;
      const nearFactors = pointerToDouble(factors, bandwidth - nearCount);
      if (row > 0) {
        const reflection = -dotDoubles(nearFactors, pointerToDouble(forward, far), nearCount) / power;
        setDouble(forward, row, 0);
        backward -= 8;
        setDouble(backward, 0, 0);
        combine(forward, backward, reflection, row + 1);
        power *= 1 - reflection * reflection;
      }
      if (!(power > 0)) return false;
      addRow(one, row, far, nearFactors, backward, power);
      addRow(other, row, far, nearFactors, backward, power);
    }
    return true;
  }
}

/** Extends the solution of the rows before `row` to this one. */
function addRow(side: usize, row: i32, far: i32, factors: usize, backward: usize, power: f64): void {
  const residual = doubleAt(side, row) - dotDoubles(factors, pointerToDouble(side, far), row - far);
  setDouble(side, row, 0);
  addScaledDoubles(side, backward, residual / power, row + 1);
}

/** Adds to each of two rows `factor` times the other. */
function combine(a: usize, b: usize, factor: f64, count: i32): void {
  const factors = f64x2.splat(factor);
  const end = pointerToDouble(a, count);
  for (; a + 16 <= end; a += 16, b += 16) {
    const one = v128.load(a);
    const other = v128.load(b);
    v128.store(a, f64x2.add(one, f64x2.mul(factors, other)));
    v128.store(b, f64x2.add(other, f64x2.mul(factors, one)));
  }
  if (a == end) return;
  const one = load<f64>(a);
  const other = load<f64>(b);
  store<f64>(a, one + factor * other);
  store<f64>(b, other + factor * one);
}
