/** Inaudible, and far above the denormal numbers, which are slow to compute with. */
const smallest = f32x4.splat(1e-20);

/** Sets the inaudible samples of a vector to 0, so that a feedback loop decays to silence and not to denormals. */
export function flushDenormals(samples: v128): v128 {
  return v128.and(samples, f32x4.ge(f32x4.abs(samples), smallest));
}
