import { BitWriter } from './bit-writer';
import { Residual } from './residual';

export const maxTaps = 12;

export const enum Method {
  /** All samples are equal: one is stored. */
  Constant,
  /** Uncompressed samples. */
  Verbatim,
  Fixed,
  Linear,
}

/** One encoding of a subframe: a block of one channel. */
export class Coding {
  method: Method = Method.Verbatim;
  /** The size in bits. */
  bits: i32 = 0;
  /** The order of the predictor. The first `taps` samples are stored uncompressed, as its warm-up. */
  taps: i32 = 0;
  /** The coefficients of a linear predictor are integers of `precision` bits, divided by 2 to the power of `shift`. */
  precision: i32 = 0;
  shift: i32 = 0;
  /** The integers, beginning with that of the latest sample. */
  readonly coefficients: StaticArray<i32> = new StaticArray<i32>(maxTaps);
  readonly residual: Residual;

  constructor(blockSize: i32, partitionOrder: i32) {
    this.residual = new Residual(blockSize, partitionOrder);
  }

  /** Returns a coefficient of the linear predictor, or 0 beyond its order. */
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
