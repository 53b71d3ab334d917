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

/** The Scientific Filter's choices. */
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
  /** Where bands end, in Hz. */
  readonly highCutoff?: number;
  /** dB. */
  readonly ripple?: number;
}

/** What decides how steep it has to be. */
export interface ScientificFilterGoal extends ScientificFilter {
  readonly cutoff: number;
  readonly highCutoff: number;
  /** How far from the edges, in Hz, the level must have fallen by `stopAtten` dB. */
  readonly transition: number;
  readonly stopAtten: number;
}

/** Coefficients of s^0, s^1 and s^2. */
type Quadratic = readonly [number, number, number];

/** Turns an analog section into a digital one. */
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

/** The analog frequency that the bilinear transform takes to `frequency`. */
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
  // An even Chebyshev filter stands at the bottom of its ripple there.
  const hasRippleAtReference = type === filterFamily.chebyshev && clampOrder(order) % 2 === 0;
  const target = hasRippleAtReference ? dbToGain(-usableRipple) : 1;
  const reference = referenceFrequency(mode, Math.sqrt(low * high), rate);
  const magnitude = sections.reduce((product, each) => product * biquadMagnitude(each, reference, rate), 1);
  if (magnitude <= 1e-20) return sections;
  // Each section takes its part, so that none of them is far from the level of the whole.
  const gain = (target / magnitude) ** (1 / sections.length);
  return sections.map(({ b0, b1, b2, a1, a2 }) => ({ b0: b0 * gain, b1: b1 * gain, b2: b2 * gain, a1, a2 }));
}

function prototypeOf(type: number, order: number, ripple: number): AnalogPrototype {
  if (type === filterFamily.chebyshev) return chebyshevPrototype(order, ripple);
  if (type === filterFamily.bessel) return besselPrototype(order);
  return butterworthPrototype(order);
}

/** Prewarped, and never so close that nothing lies between them. */
function bandEdges(cutoff: number, highCutoff: number, rate: number): readonly [number, number] {
  const low = prewarpTan(Math.min(cutoff, highCutoff), rate);
  const high = prewarpTan(Math.max(highCutoff, 1.01 * cutoff), rate);
  return [low, Math.max(high, 1.001 * low)];
}

/** A frequency that the filter passes in full. */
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

/** Each pole of the low-pass becomes two, one on each side of the band's centre. */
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

/** Where the filter must have reached its stop band when it may take `width` Hz to fall. */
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

/** By how many dB the filter weakens one frequency. */
export function stopbandAttenuationDb(values: ScientificFilter, frequency: number, rate: number): number {
  return -cascadeResponseDb(designScientificFilter(values, rate), [frequency], rate)[0];
}

function reachesGoal(values: ScientificFilterGoal, width: number, rate: number): boolean {
  return transitionEdges(values, width, rate).every(
    (frequency) => stopbandAttenuationDb(values, frequency, rate) >= values.stopAtten,
  );
}

/** The lowest order that falls fast enough; `met` is false when none does. */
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

/** Within how many Hz the filter falls by `stopAtten` dB, or null when it never does. */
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
