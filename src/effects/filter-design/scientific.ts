import { dbToGain } from '../../core/decibels';
import { type Complex, complexOps } from './complex';
import {
  type AnalogPrototype,
  besselPrototype,
  butterworthPrototype,
  chebyshevPrototype,
} from './prototypes';
import { biquadMagnitude, cascadeResponseDb } from './response';
import { type BiquadCoefficients, clampOrder, section } from './sections';

/** The options of Scientific Filter. */
export const filterFamily = { butterworth: 0, chebyshev: 1, bessel: 2 } as const;
export const filterMode = { lowPass: 0, highPass: 1, bandPass: 2, bandStop: 3 } as const;

export interface ScientificFilter {
  /** One of `filterFamily`. */
  readonly type?: number;
  /** One of `filterMode`. */
  readonly mode?: number;
  readonly order?: number;
  /** Hz. */
  readonly cutoff?: number;
  /** The upper edge of a band, in Hz. */
  readonly highCutoff?: number;
  /** dB. */
  readonly ripple?: number;
}

/** A filter and the attenuation that it has to reach. */
export interface ScientificFilterGoal extends ScientificFilter {
  readonly cutoff: number;
  readonly highCutoff: number;
  /** The distance from the edges at which the attenuation must reach `stopAtten`, in Hz. */
  readonly transition: number;
  readonly stopAtten: number;
}

/** The coefficients of s^0, s^1 and s^2. */
type Quadratic = readonly [number, number, number];

/** Converts an analog section to a digital one by the bilinear transform. */
export function bilinearSection(numerator: Quadratic, denominator: Quadratic): BiquadCoefficients {
  const [b0, b1, b2] = bilinearTransform(numerator);
  const [a0, a1, a2] = bilinearTransform(denominator);
  return section(b0, b1, b2, a0, a1, a2);
}

function bilinearTransform([p0, p1, p2]: Quadratic): Quadratic {
  return [p0 + p1 + p2, 2 * (p0 - p2), p0 - p1 + p2];
}

export function bilinearFirstOrder(
  numerator: readonly [number, number],
  denominator: readonly [number, number],
): BiquadCoefficients {
  return section(
    numerator[0] + numerator[1],
    numerator[0] - numerator[1],
    0,
    denominator[0] + denominator[1],
    denominator[0] - denominator[1],
    0,
  );
}

/** The analog frequency that the bilinear transform maps to `frequency` (prewarping). */
export function prewarpTan(frequency: number, rate: number): number {
  return Math.tan((Math.PI * Math.min(0.49 * rate, Math.max(1, frequency))) / rate);
}

export function designScientificFilter(
  { type = 0, mode = 0, order = 4, cutoff = 1000, highCutoff = 4000, ripple = 1 }: ScientificFilter,
  rate: number,
): BiquadCoefficients[] {
  const usableRipple = Math.min(12, Math.max(0.01, ripple));
  const prototype = prototypeOf(type, order, usableRipple);
  const isBand = mode >= filterMode.bandPass;
  const [low, high] = bandEdges(cutoff, highCutoff, rate);
  const sections = isBand
    ? bandSections(prototype, mode === filterMode.bandPass, low, high)
    : edgeSections(prototype, mode === filterMode.highPass, prewarpTan(cutoff, rate));
  // The ripple of an even Chebyshev filter is at its minimum at the reference frequency.
  const hasRippleAtReference = type === filterFamily.chebyshev && clampOrder(order) % 2 === 0;
  const target = hasRippleAtReference ? dbToGain(-usableRipple) : 1;
  const reference = referenceFrequency(mode, Math.sqrt(low * high), rate);
  const magnitude = sections.reduce((product, each) => product * biquadMagnitude(each, reference, rate), 1);
  if (magnitude <= 1e-20) return sections;
  // Distributes the gain evenly, so that the levels between the sections stay close to the final one.
  const gain = (target / magnitude) ** (1 / sections.length);
  return sections.map(({ b0, b1, b2, a1, a2 }) => ({ b0: b0 * gain, b1: b1 * gain, b2: b2 * gain, a1, a2 }));
}

function prototypeOf(type: number, order: number, ripple: number): AnalogPrototype {
  if (type === filterFamily.chebyshev) return chebyshevPrototype(order, ripple);
  if (type === filterFamily.bessel) return besselPrototype(order);
  return butterworthPrototype(order);
}

/** The prewarped edges of the band, with a minimum distance. */
function bandEdges(cutoff: number, highCutoff: number, rate: number): readonly [number, number] {
  const low = prewarpTan(Math.min(cutoff, highCutoff), rate);
  const high = prewarpTan(Math.max(highCutoff, 1.01 * cutoff), rate);
  return [low, Math.max(high, 1.001 * low)];
}

/** The frequency at which the gain is normalized, in the passband. */
function referenceFrequency(mode: number, center: number, rate: number): number {
  if (mode === filterMode.highPass) return rate / 2;
  if (mode === filterMode.bandPass) return (rate / Math.PI) * Math.atan(center);
  return 0;
}

function edgeSections({ pairs, real }: AnalogPrototype, high: boolean, edge: number): BiquadCoefficients[] {
  const sections = pairs.map((pole) => {
    const radius = complexOps.magnitude(pole);
    const q = radius / (-2 * pole[0]);
    const w = high ? edge / radius : edge * radius;
    return bilinearSection(high ? [0, 0, 1] : [w * w, 0, 0], [w * w, w / q, 1]);
  });
  if (real !== null) {
    const w = high ? edge / -real : edge * -real;
    sections.push(bilinearFirstOrder(high ? [0, 1] : [w, 0], [w, 1]));
  }
  return sections;
}

/**
 * Transforms a low-pass prototype to a band-pass or band-stop. Each pole becomes two, one on each side of the centre.
 */
function bandSections(
  { pairs, real }: AnalogPrototype,
  pass: boolean,
  low: number,
  high: number,
): BiquadCoefficients[] {
  const center: Complex = [low * high, 0];
  const width = high - low;
  const numerator: Quadratic = pass ? [0, 1, 0] : [center[0], 0, 1];
  const widened = (pole: Complex) =>
    pass ? complexOps.scale(pole, width) : complexOps.divide([width, 0], pole);
  const sections = pairs.flatMap((pole) => {
    const wide = widened(pole);
    const root = complexOps.sqrt(
      complexOps.subtract(complexOps.multiply(wide, wide), complexOps.scale(center, 4)),
    );
    return [complexOps.add(wide, root), complexOps.subtract(wide, root)].map((sum) => {
      const [re, im] = complexOps.scale(sum, 0.5);
      return bilinearSection(numerator, [re * re + im * im, -2 * re, 1]);
    });
  });
  if (real !== null) sections.push(bilinearSection(numerator, [center[0], -widened([real, 0])[0], 1]));
  return sections;
}

/** The frequencies at which the stopband must begin, for a transition of `width` Hz. */
export function transitionEdges(
  { mode = 0, cutoff, highCutoff }: ScientificFilterGoal,
  width: number,
  rate: number,
): number[] {
  const highest = 0.4999 * rate;
  const low = Math.min(cutoff, highCutoff);
  const high = Math.max(cutoff, highCutoff);
  if (mode === filterMode.lowPass) return [Math.min(highest, cutoff + width)];
  if (mode === filterMode.highPass) return [Math.max(1, cutoff - width)];
  if (mode === filterMode.bandPass) return [Math.max(1, low - width), Math.min(highest, high + width)];
  return low + width < high - width ? [low + width, high - width] : [Math.sqrt(low * high)];
}

/** The attenuation of the filter at a frequency, in dB. */
export function stopbandAttenuationDb(values: ScientificFilter, frequency: number, rate: number): number {
  return -cascadeResponseDb(designScientificFilter(values, rate), [frequency], rate)[0];
}

function reachesGoal(values: ScientificFilterGoal, width: number, rate: number): boolean {
  return transitionEdges(values, width, rate).every(
    (frequency) => stopbandAttenuationDb(values, frequency, rate) >= values.stopAtten,
  );
}

/** Finds the lowest order that reaches the attenuation. If none does, returns the highest order, and `met` is false. */
export function minimumFilterOrder(
  values: ScientificFilterGoal,
  rate: number,
): { order: number; met: boolean } {
  const width = Math.max(0.1, values.transition);
  for (let order = 1; order <= 8; order++) {
    if (reachesGoal({ ...values, order }, width, rate)) return { order, met: true };
  }
  return { order: 8, met: false };
}

/**
 * Finds the narrowest transition to `stopAtten` by bisection, in Hz. Null: the filter never reaches that attenuation.
 */
export function narrowestTransition(values: ScientificFilterGoal, rate: number): number | null {
  const { mode, cutoff, highCutoff } = values;
  const maxWidth =
    mode === filterMode.highPass
      ? cutoff
      : mode === filterMode.bandStop
        ? Math.abs(highCutoff - cutoff) / 2
        : rate / 2;
  let low = 0.1;
  let high = Math.min(rate / 2, 0.999 * maxWidth);
  if (!reachesGoal(values, high, rate)) return null;
  for (let step = 0; step < 40; step++) {
    const middle = Math.sqrt(low * high);
    if (reachesGoal(values, middle, rate)) high = middle;
    else low = middle;
  }
  return high;
}
