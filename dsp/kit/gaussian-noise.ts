/** White, nearly Gaussian noise with a deviation of 1. Reproducible. */
export class GaussianNoise {
  private seed: u32 = 1;

  next(): f64 {
    // The sum of four uniform random numbers from -1 to 1 has a deviation of the square root of 4/3.
    return Math.sqrt(0.75) * (this.uniform() + this.uniform() + this.uniform() + this.uniform());
  }

  private uniform(): f64 {
    this.seed = this.seed * 1664525 + 1013904223;
    return <f64>(<i32>this.seed) / 2147483648;
  }
}
