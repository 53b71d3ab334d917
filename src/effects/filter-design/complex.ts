/** A complex number. */
export type Complex = readonly [re: number, im: number];

export const complexOps = {
  add: (a: Complex, b: Complex): Complex => [a[0] + b[0], a[1] + b[1]],
  subtract: (a: Complex, b: Complex): Complex => [a[0] - b[0], a[1] - b[1]],
  multiply: (a: Complex, b: Complex): Complex => [a[0] * b[0] - a[1] * b[1], a[0] * b[1] + a[1] * b[0]],
  scale: (a: Complex, factor: number): Complex => [a[0] * factor, a[1] * factor],
  divide: (a: Complex, b: Complex): Complex => {
    const squaredMagnitude = b[0] * b[0] + b[1] * b[1];
    return [(a[0] * b[0] + a[1] * b[1]) / squaredMagnitude, (a[1] * b[0] - a[0] * b[1]) / squaredMagnitude];
  },
  magnitude: (a: Complex): number => Math.hypot(a[0], a[1]),
  /** The principal square root. */
  sqrt: ([re, im]: Complex): Complex => {
    const magnitude = Math.hypot(re, im);
    const imaginary = Math.sqrt(Math.max(0, (magnitude - re) / 2));
    return [Math.sqrt(Math.max(0, (magnitude + re) / 2)), im < 0 ? -imaginary : imaginary];
  },
};
