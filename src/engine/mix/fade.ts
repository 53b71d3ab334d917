/** The value of `curve` for a raised cosine. All others are power curves. */
export const cosineCurve = 2;

/**
 * The gain of a fade, 0 to 1, at the fraction `x` of its length. `curve` 0 is linear; above it the fade starts fast,
 * below it slowly. Used for mixing and for drawing.
 */
export function fadeCurve(x: number, curve = 0): number {
  if (x <= 0) return 0;
  if (x >= 1) return 1;
  if (curve === cosineCurve) return 0.5 - 0.5 * Math.cos(Math.PI * x);
  if (curve === 0) return x;
  return x ** (curve > 0 ? 1 / (1 + 3 * curve) : 1 - 3 * curve);
}
