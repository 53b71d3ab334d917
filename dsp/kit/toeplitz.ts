import { addDoubles, dotDoubles, doubleAt, setDouble, toDouble } from './doubles';
import { allocateDoubles } from './memory';

/**
 * Solves equations whose factors depend only on how far row and column lie apart, by Levinson's recursion. Costs the
 * square of their number.
 */
export class ToeplitzSolver {
  /** What predicts the next row from those before it, and the same in reverse, which grows towards its start. */
  private ahead: usize;
  private behind: usize;

  constructor(private longest: i32) {
    this.ahead = allocateDoubles(longest);
    this.behind = allocateDoubles(longest);
  }

  /**
   * Writes the solutions in place of two right sides. `factors` has those of the distances from `reach` down to 0;
   * further ones are 0. All are 64-bit floats. Answers false where there is no single solution.
   */
  solve(factors: usize, reach: i32, count: i32, one: usize, other: usize): bool {
    const ahead = this.ahead;
    let behind = toDouble(this.behind, this.longest - 1);
    let power = doubleAt(factors, reach);
    setDouble(ahead, 0, 1);
    setDouble(behind, 0, 1);
    for (let row = 0; row < count; row++) {
      const near = min(row, reach);
      const far = row - near;
      const nearFactors = toDouble(factors, reach - near);
      if (row > 0) {
        const reflection = -dotDoubles(nearFactors, toDouble(ahead, far), near) / power;
        setDouble(ahead, row, 0);
        behind -= 8;
        setDouble(behind, 0, 0);
        cross(ahead, behind, reflection, row + 1);
        power *= 1 - reflection * reflection;
      }
      if (!(power > 0)) return false;
      addRow(one, row, far, nearFactors, behind, power);
      addRow(other, row, far, nearFactors, behind, power);
    }
    return true;
  }
}

/** Lets the solution of the rows before `row` solve this one, too. */
function addRow(side: usize, row: i32, far: i32, factors: usize, behind: usize, power: f64): void {
  const missing = doubleAt(side, row) - dotDoubles(factors, toDouble(side, far), row - far);
  setDouble(side, row, 0);
  addDoubles(side, behind, missing / power, row + 1);
}

/** Adds to each of two rows `factor` times the other. */
function cross(a: usize, b: usize, factor: f64, count: i32): void {
  const factors = f64x2.splat(factor);
  const end = toDouble(a, count);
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
