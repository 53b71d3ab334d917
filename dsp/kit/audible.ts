/** Far below anything that is heard, and far above the numbers that are slow to compute with. */
const smallest = f32x4.splat(1e-20);

/** Four samples, of which those are 0 that nobody hears: sound that circles in a loop dies out this way. */
export function audible(samples: v128): v128 {
  return v128.and(samples, f32x4.ge(f32x4.abs(samples), smallest));
}
