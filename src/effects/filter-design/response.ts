import { gainToDb } from '../../core/decibels';
import type { Complex } from './complex';
import type { BiquadCoefficients } from './sections';

/** Returns `count` logarithmically spaced frequencies from `low` to `high`. */
export function logFrequencyGrid(count = 256, low = 20, high = 20000): Float64Array {
  return Float64Array.from({ length: count }, (_, i) => low * (high / low) ** (i / (count - 1)));
}

/** Converts an amplitude to dB, at least -200. */
export function linearToDb(amplitude: number): number {
  return gainToDb(Math.max(Math.abs(amplitude), 1e-10));
}

/** The linear gain of a section at a frequency. */
export function biquadMagnitude(section: BiquadCoefficients, frequency: number, rate: number): number {
  const [numerator, denominator] = transferFunctionAt(section, frequency, rate);
  return Math.sqrt(power(numerator) / Math.max(power(denominator), 1e-30));
}

export function biquadDbAt(section: BiquadCoefficients, frequency: number, rate: number): number {
  const [numerator, denominator] = transferFunctionAt(section, frequency, rate);
  return 10 * Math.log10(Math.max(power(numerator) / (power(denominator) || 1e-30), 1e-12));
}

/** The phase response of a section at a frequency in radians, not unwrapped. */
export function biquadPhase(section: BiquadCoefficients, frequency: number, rate: number): number {
  const [numerator, denominator] = transferFunctionAt(section, frequency, rate);
  return Math.atan2(numerator[1], numerator[0]) - Math.atan2(denominator[1], denominator[0]);
}

/** The response of a cascade at each frequency, in dB. */
export function cascadeResponseDb(
  sections: readonly BiquadCoefficients[],
  frequencies: ArrayLike<number>,
  rate: number,
  offset = 0,
): Float32Array<ArrayBuffer> {
  return Float32Array.from(frequencies, (frequency) =>
    sections.reduce((sum, section) => sum + linearToDb(biquadMagnitude(section, frequency, rate)), offset),
  );
}

/** The phase response of a cascade, from -180 to 180 degrees. */
export function phaseResponseDeg(
  sections: readonly BiquadCoefficients[],
  frequencies: ArrayLike<number>,
  rate: number,
): Float32Array<ArrayBuffer> {
  return Float32Array.from(frequencies, (frequency) => {
    const phase = sections.reduce((sum, section) => sum + biquadPhase(section, frequency, rate), 0);
    return (((((phase * 180) / Math.PI + 180) % 360) + 360) % 360) - 180;
  });
}

/** The group delay of a cascade at each frequency, in ms. */
export function groupDelayMs(
  sections: readonly BiquadCoefficients[],
  frequencies: ArrayLike<number>,
  rate: number,
): Float32Array<ArrayBuffer> {
  return Float32Array.from(frequencies, (frequency) => {
    const delta = Math.max(0.01, frequency * 1e-4);
    const phaseChange = sections.reduce((sum, section) => {
      const change =
        biquadPhase(section, frequency + delta, rate) - biquadPhase(section, frequency - delta, rate);
      return sum + change - 2 * Math.PI * Math.round(change / (2 * Math.PI));
    }, 0);
    return (-1000 * phaseChange) / (2 * Math.PI * 2 * delta);
  });
}

/** The numerator and denominator of the section's transfer function at a frequency. */
function transferFunctionAt(
  { b0, b1, b2, a1, a2 }: BiquadCoefficients,
  frequency: number,
  rate: number,
): [numerator: Complex, denominator: Complex] {
  const angle = (2 * Math.PI * frequency) / rate;
  const re = Math.cos(angle);
  const im = -Math.sin(angle);
  const re2 = re * re - im * im;
  const im2 = 2 * re * im;
  return [
    [b0 + b1 * re + b2 * re2, b1 * im + b2 * im2],
    [1 + a1 * re + a2 * re2, a1 * im + a2 * im2],
  ];
}

function power([re, im]: Complex): number {
  return re * re + im * im;
}

/** The time in which a resonance decays by 60 dB, in seconds. */
export function resonanceDecay(frequency: number, q: number): number {
  return (Math.log(1000) * q) / (Math.PI * frequency);
}
