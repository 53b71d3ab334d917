import { BitWriter } from './bit-writer';
import { Residual } from './residual';

export const mostTaps = 12;

export const enum Method {
  /** One sample stands for all. */
  Constant,
  /** The samples as they are. */
  Verbatim,
  Fixed,
  Linear,
}

/** One way to store a block of samples. */
export class Coding {
  method: Method = Method.Verbatim;
  /** What the samples take, in bits. */
  bits: i32 = 0;
  /** How many samples the predictor looks back. As many at the start are stored as they are. */
  taps: i32 = 0;
  /** The factors of a linear predictor are whole numbers of `precision` bits, over 2 to the power of `shift`. */
  precision: i32 = 0;
  shift: i32 = 0;
  /** The whole numbers, that of the latest sample first. */
  readonly coefficients: StaticArray<i32> = new StaticArray<i32>(mostTaps);
  readonly residual: Residual;

  constructor(blockSize: i32, partitionOrder: i32) {
    this.residual = new Residual(blockSize, partitionOrder);
  }

  /** A factor of the linear predictor; 0 beyond its taps. */
  factor(tap: i32): f64 {
    return tap < this.taps ? <f64>this.coefficients[tap] / <f64>(1 << this.shift) : 0;
  }

  write(out: BitWriter, samples: usize, frames: i32, depth: i32): void {
    const plain = this.method == Method.Constant ? 1 : this.method == Method.Verbatim ? frames : this.taps;
    for (let frame = 0; frame < plain; frame++) out.write(load<i32>(samples + 4 * frame), depth);
    if (this.method == Method.Linear) {
      out.write(this.precision - 1, 4);
      out.write(this.shift, 5);
      for (let tap = 0; tap < this.taps; tap++) out.write(this.coefficients[tap], this.precision);
    }
    if (this.method >= Method.Fixed) this.residual.write(out);
  }
}
