import { dbToGain } from '../../core/decibels';

/**
 * Second-order filter sections (biquads) by the formulas of R. Bristow-Johnson's Audio EQ Cookbook. Rates and
 * frequencies are in Hz, gains in dB.
 */

/** H(z) = (b0 + b1 z^-1 + b2 z^-2) / (1 + a1 z^-1 + a2 z^-2). A filter is a cascade of such sections. */
export interface BiquadCoefficients {
  readonly b0: number;
  readonly b1: number;
  readonly b2: number;
  readonly a1: number;
  readonly a2: number;
}

/** The corner or centre frequency of a section: the cosine of its angle, and the cookbook's bandwidth term alpha. */
export interface Corner {
  readonly cos: number;
  readonly alpha: number;
}

export function cornerAt(rate: number, frequency: number, q: number): Corner {
  const angle = (2 * Math.PI * frequency) / rate;
  return { cos: Math.cos(angle), alpha: Math.sin(angle) / (2 * q) };
}

/** The filter types, designed for a corner. Gains are linear. */
export const shapes = {
  lowpass: ({ cos, alpha }: Corner) =>
    section((1 - cos) / 2, 1 - cos, (1 - cos) / 2, 1 + alpha, -2 * cos, 1 - alpha),
  highpass: ({ cos, alpha }: Corner) =>
    section((1 + cos) / 2, -(1 + cos), (1 + cos) / 2, 1 + alpha, -2 * cos, 1 - alpha),
  /** A bell whose zeros and poles use `zeros` and `poles` times alpha. */
  bell: ({ cos, alpha }: Corner, zeros: number, poles: number) =>
    section(1 + alpha * zeros, -2 * cos, 1 - alpha * zeros, 1 + alpha * poles, -2 * cos, 1 - alpha * poles),
  peak: (corner: Corner, gain: number) => shapes.bell(corner, Math.sqrt(gain), 1 / Math.sqrt(gain)),
  lowShelf: ({ cos, alpha }: Corner, gain: number) => {
    const a = Math.sqrt(gain);
    const beta = 2 * Math.sqrt(a) * alpha;
    return section(
      a * (a + 1 - (a - 1) * cos + beta),
      2 * a * (a - 1 - (a + 1) * cos),
      a * (a + 1 - (a - 1) * cos - beta),
      a + 1 + (a - 1) * cos + beta,
      -2 * (a - 1 + (a + 1) * cos),
      a + 1 + (a - 1) * cos - beta,
    );
  },
  highShelf: ({ cos, alpha }: Corner, gain: number) => {
    const a = Math.sqrt(gain);
    const beta = 2 * Math.sqrt(a) * alpha;
    return section(
      a * (a + 1 + (a - 1) * cos + beta),
      -2 * a * (a - 1 + (a + 1) * cos),
      a * (a + 1 + (a - 1) * cos - beta),
      a + 1 - (a - 1) * cos + beta,
      2 * (a - 1 - (a + 1) * cos),
      a + 1 - (a - 1) * cos - beta,
    );
  },
};

export function section(
  b0: number,
  b1: number,
  b2: number,
  a0: number,
  a1: number,
  a2: number,
): BiquadCoefficients {
  return { b0: b0 / a0, b1: b1 / a0, b2: b2 / a0, a1: a1 / a0, a2: a2 / a0 };
}

export function lowpassBiquad(rate: number, frequency: number, q: number): BiquadCoefficients {
  return shapes.lowpass(clampedCornerAt(rate, frequency, q));
}

export function highpassBiquad(rate: number, frequency: number, q: number): BiquadCoefficients {
  return shapes.highpass(clampedCornerAt(rate, frequency, q));
}

/** A bell with the same bandwidth at every gain. */
export function peakBiquad(rate: number, frequency: number, q: number, gain: number): BiquadCoefficients {
  return shapes.peak(clampedCornerAt(rate, frequency, q), dbToGain(gain));
}

/**
 * A bell of constant Q: from about 9 dB on, its width 3 dB below the peak hardly depends on the gain, and its skirts
 * get wider. A cut is the inverse of the same boost.
 */
export function proportionalPeakBiquad(
  rate: number,
  frequency: number,
  q: number,
  gain: number,
): BiquadCoefficients {
  const corner = clampedCornerAt(rate, frequency, q);
  const size = dbToGain(Math.abs(gain));
  return gain >= 0 ? shapes.bell(corner, size, 1) : shapes.bell(corner, 1, size);
}

/** A notch of limited depth with a constant bandwidth. Positive gains count as 0. */
export function notchCutBiquad(rate: number, frequency: number, q: number, gain: number): BiquadCoefficients {
  return shapes.bell(clampedCornerAt(rate, frequency, q), dbToGain(Math.min(gain, 0)), 1);
}

export function lowShelfBiquad(rate: number, frequency: number, q: number, gain: number): BiquadCoefficients {
  return shapes.lowShelf(clampedCornerAt(rate, frequency, q), dbToGain(gain));
}

export function highShelfBiquad(
  rate: number,
  frequency: number,
  q: number,
  gain: number,
): BiquadCoefficients {
  return shapes.highShelf(clampedCornerAt(rate, frequency, q), dbToGain(gain));
}

/** A first-order low-pass: 6 dB per octave. */
export function onePoleLowpass(rate: number, frequency: number): BiquadCoefficients {
  const warped = Math.tan((Math.PI * clampFrequency(rate, frequency)) / rate);
  return section(warped, warped, 0, 1 + warped, warped - 1, 0);
}

export function onePoleHighpass(rate: number, frequency: number): BiquadCoefficients {
  const warped = Math.tan((Math.PI * clampFrequency(rate, frequency)) / rate);
  return section(1, -1, 0, 1 + warped, warped - 1, 0);
}

/** A Butterworth high-pass or low-pass of order 1 to 8, with 6 dB per octave and order. */
export function butterworthCascade(
  rate: number,
  frequency: number,
  order: number,
  high: boolean,
): BiquadCoefficients[] {
  const n = clampOrder(order);
  const pass = high ? highpassBiquad : lowpassBiquad;
  const sections = Array.from({ length: Math.floor(n / 2) }, (_, k) => {
    const angle = n % 2 ? (Math.PI * (k + 1)) / n : (Math.PI * (2 * k + 1)) / (2 * n);
    return pass(rate, frequency, 1 / (2 * Math.cos(angle)));
  });
  if (n % 2) sections.push((high ? onePoleHighpass : onePoleLowpass)(rate, frequency));
  return sections;
}

export function clampOrder(order: number): number {
  return Math.max(1, Math.min(8, Math.round(order)));
}

function clampedCornerAt(rate: number, frequency: number, q: number): Corner {
  return cornerAt(rate, clampFrequency(rate, frequency), Math.max(q, 0.01));
}

function clampFrequency(rate: number, frequency: number): number {
  return Math.min(0.4999 * rate, Math.max(1, frequency));
}
