/** The normalized correlation of two signals over the length of `a`, from every `step`-th sample. */
export function correlationOf(a: Float32Array, b: Float32Array, step = 1): number {
  let common = 0;
  let powerA = 0;
  let powerB = 0;
  for (let i = 0; i < a.length; i += step) {
    common += a[i] * b[i];
    powerA += a[i] * a[i];
    powerB += b[i] * b[i];
  }
  return common / (Math.sqrt(powerA * powerB) || 1);
}
