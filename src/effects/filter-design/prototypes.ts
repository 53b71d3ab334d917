import { type Complex, complexOps } from './complex';
import { clampOrder } from './sections';

/** The poles of an analog low-pass prototype with a cutoff of 1 rad/s. */
export interface AnalogPrototype {
  /** The conjugate pairs, each represented by the pole with the positive imaginary part. */
  readonly pairs: readonly Complex[];
  /** The real pole of odd orders. */
  readonly real: number | null;
}

export function butterworthPrototype(order: number): AnalogPrototype {
  return polesOnEllipse(clampOrder(order), 1, 1);
}

/** Chebyshev type I: steeper than Butterworth, with a passband ripple of `ripple` dB. */
export function chebyshevPrototype(order: number, ripple: number): AnalogPrototype {
  const n = clampOrder(order);
  const depth = Math.sqrt(10 ** (Math.max(ripple, 0.001) / 10) - 1);
  const spread = Math.asinh(1 / depth) / n;
  return polesOnEllipse(n, Math.sinh(spread), Math.cosh(spread));
}

function polesOnEllipse(order: number, width: number, height: number): AnalogPrototype {
  const pairs = Array.from({ length: Math.floor(order / 2) }, (_, k): Complex => {
    const angle = (Math.PI * (2 * k + 1)) / (2 * order);
    return [-width * Math.sin(angle), height * Math.cos(angle)];
  });
  return { pairs, real: order % 2 ? -width : null };
}

const besselCache = new Map<number, AnalogPrototype>();

/** Bessel: a nearly constant group delay in the passband, which preserves transients. */
export function besselPrototype(order: number): AnalogPrototype {
  const n = clampOrder(order);
  const cached = besselCache.get(n);
  if (cached) return cached;
  const polynomial = reverseBesselPolynomial(n);
  const edge = halfPowerPoint(polynomial);
  const poles = rootsOf(polynomial).map((root) => complexOps.scale(root, 1 / edge));
  const prototype = {
    pairs: poles.filter(([, im]) => im > 1e-9),
    real: poles.find(([, im]) => Math.abs(im) <= 1e-9)?.[0] ?? null,
  };
  besselCache.set(n, prototype);
  return prototype;
}

/** The coefficients, from s^0 to s^n. */
function reverseBesselPolynomial(n: number): number[] {
  const factorial = (x: number): number => (x > 1 ? x * factorial(x - 1) : 1);
  return Array.from(
    { length: n + 1 },
    (_, k) => factorial(2 * n - k) / (2 ** (n - k) * factorial(k) * factorial(n - k)),
  );
}

function evaluate(polynomial: readonly number[], x: Complex): Complex {
  return polynomial.reduceRight<Complex>(
    (sum, factor) => complexOps.add(complexOps.multiply(sum, x), [factor, 0]),
    [0, 0],
  );
}

/** Finds all roots simultaneously by the Durand-Kerner method. */
function rootsOf(polynomial: readonly number[]): Complex[] {
  const n = polynomial.length - 1;
  const monic = polynomial.map((factor) => factor / polynomial[n]);
  const roots: Complex[] = [];
  for (let k = 0; k < n; k++) roots.push(complexOps.multiply(roots[k - 1] ?? [1, 0], [0.4, 0.9]));
  for (let sweep = 0; sweep < 500; sweep++) {
    roots.forEach((root, k) => {
      const distances = roots.reduce<Complex>(
        (product, other, i) =>
          i === k ? product : complexOps.multiply(product, complexOps.subtract(root, other)),
        [1, 0],
      );
      roots[k] = complexOps.subtract(root, complexOps.divide(evaluate(monic, root), distances));
    });
  }
  return roots;
}

/** The -3 dB frequency of the low-pass with this denominator, in rad/s, by bisection. */
function halfPowerPoint(polynomial: readonly number[]): number {
  let low = 0.01;
  let high = 20;
  for (let step = 0; step < 200; step++) {
    const middle = (low + high) / 2;
    const magnitude = polynomial[0] / complexOps.magnitude(evaluate(polynomial, [0, middle]));
    if (magnitude > Math.SQRT1_2) low = middle;
    else high = middle;
  }
  return (low + high) / 2;
}
